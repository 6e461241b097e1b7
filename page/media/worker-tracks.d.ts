// What this web view's workers have, and TypeScript doesn't know.

declare const MediaStreamTrackProcessor: new (init: { track: MediaStreamTrack }) => {
  readable: ReadableStream<VideoFrame>;
};
declare const VideoTrackGenerator: new () => {
  track: MediaStreamTrack;
  writable: WritableStream<VideoFrame>;
};
