// In place of getDisplayMedia, which this web view lacks, and of getUserMedia, which would hold up all windows while a
// camera doesn't answer. The full pictures never come to the page: an empty track stands for a capture, and the page gets
// a preview.
import { orvaneInvoke } from '../../bridge';
import type { Visit } from '../../contract';
import type { Camera, CaptureOrder, FromWorker, Order } from './worker-messages';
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

/** `take` hears no more once the signal is aborted; then, or when it answers true, the order is over. */
async function give(order: Order, at: Visit, signal: AbortSignal, take: (message: FromWorker) => boolean | void) {
  const { address } = await orvaneInvoke('media:open-road', at);
  signal.throwIfAborted();
  const worker = startWorker(address, order, (message) => take(message) && worker.close());
  signal.addEventListener('abort', () => worker.close());
}

/** Rejects with "NotAllowedError" when the user or the desktop's settings forbid them. */
export function findCameras(at: Visit, signal: AbortSignal): Promise<Camera[]> {
  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason));
    give({ findCameras: true }, at, signal, ({ cameras, state, why }) => {
      if (cameras) resolve(cameras);
      else if (state) reject(new DOMException(why, state === 'cancelled' ? 'NotAllowedError' : 'NotReadableError'));
      return Boolean(cameras ?? state);
    }).catch(reject);
  });
}

/**
 * Without a camera the user chooses something of the screen. Rejects with a DOMException: "AbortError" when they chose
 * nothing, or the signal took the question back.
 */
export function capture(wanted: Omit<CaptureOrder, 'name'>, at: Visit, signal: AbortSignal): Promise<MediaStream> {
  const own: Capture = { name: crypto.randomUUID() };
  const ended = new AbortController();
  return new Promise((resolve, reject) => {
    const stream = emptyStream();
    const [track] = stream.getVideoTracks();
    track.stop = () => {
      MediaStreamTrack.prototype.stop.call(track);
      ended.abort();
    };
    signal.addEventListener('abort', () => {
      if (captures.has(track)) return;
      track.stop();
      reject(signal.reason);
    });
    give({ openCapture: { name: own.name, ...wanted } }, at, ended.signal, ({ state, why, preview }) => {
      if (preview) {
        own.preview = new ImageData(preview.pixels, preview.width);
        own.draw?.(own.preview);
      }
      if (state === 'capturing') {
        captures.set(track, own);
        resolve(stream);
      } else if (state) {
        reject(new DOMException(why, state === 'cancelled' ? 'AbortError' : 'NotReadableError'));
        track.stop();
        track.dispatchEvent(new Event('ended')); // a stopped track says nothing by itself
      }
    }).catch(reject);
  });
}

function emptyStream(): MediaStream {
  const canvas = document.createElement('canvas');
  canvas.getContext('2d');
  return canvas.captureStream(0);
}
