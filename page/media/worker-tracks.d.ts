// What this web view's workers have, and TypeScript doesn't know.

declare const VideoTrackGenerator: new () => {
  track: MediaStreamTrack;
  writable: WritableStream<VideoFrame>;
};
