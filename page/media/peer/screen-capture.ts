// In place of getDisplayMedia, which this web view lacks. The full pictures never come to the page: an empty track stands
// for the capture, and the page gets a small preview.
import { orvaneInvoke } from '../../bridge';
import type { Visit } from '../../contract';
import type { FromWorker } from './worker-messages';
import { startWorker } from './workers';

interface Capture {
  name: string;
  preview?: ImageData;
  draw?(preview: ImageData): void;
}

const captures = new WeakMap<MediaStreamTrack, Capture>();

/** The capture that a track stands for. */
export const captureOf = (track: MediaStreamTrack | null) => (track ? captures.get(track)?.name : undefined);

/** Draws the capture's preview, until the result is called. */
export function followPreview(track: MediaStreamTrack, draw: (preview: ImageData) => void): () => void {
  const capture = captures.get(track)!;
  capture.draw = draw;
  if (capture.preview) draw(capture.preview);
  return () => capture.draw === draw && (capture.draw = undefined);
}

interface CaptureSize {
  width: number;
  height: number;
  frameRate: number;
}

/** Rejects with a DOMException: "AbortError" when the user chose nothing, or the signal took the question back. */
export async function captureScreen(size: CaptureSize, at: Visit, signal: AbortSignal): Promise<MediaStream> {
  const { address } = await orvaneInvoke('media:open-road', at);
  signal.throwIfAborted();
  const capture: Capture = { name: crypto.randomUUID() };
  const stream = emptyStream();
  const [track] = stream.getVideoTracks();
  return new Promise((resolve, reject) => {
    const take = ({ state, why, preview }: FromWorker) => {
      if (preview) {
        capture.preview = new ImageData(preview.pixels, preview.width);
        capture.draw?.(capture.preview);
      }
      if (state === 'capturing') {
        captures.set(track, capture);
        track.stop = () => {
          MediaStreamTrack.prototype.stop.call(track);
          worker.close();
        };
        return resolve(stream);
      }
      if (!state) return;
      worker.close();
      reject(new DOMException(why, state === 'cancelled' ? 'AbortError' : 'NotReadableError'));
      MediaStreamTrack.prototype.stop.call(track);
      track.dispatchEvent(new Event('ended')); // a stopped track says nothing by itself
    };
    const worker = startWorker(address, { openScreen: { name: capture.name, ...size } }, take);
    signal.addEventListener('abort', () => captures.has(track) || take({ state: 'cancelled' }));
  });
}

function emptyStream(): MediaStream {
  const canvas = document.createElement('canvas');
  canvas.getContext('2d');
  return canvas.captureStream(0);
}
