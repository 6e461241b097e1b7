// In place of getDisplayMedia, which this web view lacks, and of getUserMedia, which would hold up all windows while a
// camera doesn't answer. The full pictures never come to the page, which gets a preview.
import { orvaneInvoke } from '../../bridge';
import type { Visit } from '../../contract';
import type { Camera, CaptureOrder, FromWorker, Layer, Order } from './worker-messages';
import { startWorker } from './workers';

export interface Capture {
  readonly name: string;
  end(): void;
  /** Its source has gone. */
  onGone(): void;
  preview?: ImageData;
  draw?(preview: ImageData): void;
}

/** Gets bare pictures of a camera, and lays over them what hides the room, until the signal is aborted. */
export type Cover = (bare: Layer, lay: (layer: Layer) => void, ended: AbortSignal) => void;

/** Draws the capture's preview, until the result is called. */
export function followPreview(capture: Capture, draw: (preview: ImageData) => void): () => void {
  capture.draw = draw;
  if (capture.preview) draw(capture.preview);
  return () => capture.draw === draw && (capture.draw = undefined);
}

/** `take` hears no more once the signal is aborted; then, or when it answers true, the order is over. */
async function give(
  order: Order,
  at: Visit,
  signal: AbortSignal,
  take: (message: FromWorker, lay: (layer: Layer) => void) => boolean | void,
) {
  const { address } = await orvaneInvoke('media:open-road', at);
  signal.throwIfAborted();
  const lay = (layer: Layer) => worker.post({ layer });
  const worker = startWorker(address, order, (message) => take(message, lay) && worker.close());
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
export function capture(
  wanted: Omit<CaptureOrder, 'name' | 'hidesRoom'>,
  at: Visit,
  signal: AbortSignal,
  cover?: Cover,
): Promise<Capture> {
  const ended = new AbortController();
  const own: Capture = { name: crypto.randomUUID(), end: () => ended.abort(), onGone: () => {} };
  return new Promise((resolve, reject) => {
    let hasBegun = false;
    signal.addEventListener('abort', () => {
      if (!hasBegun) own.end();
      reject(signal.reason);
    });
    const order = { openCapture: { name: own.name, hidesRoom: cover !== undefined, ...wanted } };
    give(order, at, ended.signal, ({ state, why, preview, bare }, lay) => {
      if (bare) cover?.(bare, lay, ended.signal);
      if (preview) {
        own.preview = new ImageData(preview.pixels, preview.width);
        own.draw?.(own.preview);
      }
      if (state === 'capturing') {
        hasBegun = true;
        resolve(own);
      } else if (state) {
        own.end();
        own.onGone();
        reject(new DOMException(why, state === 'cancelled' ? 'AbortError' : 'NotReadableError'));
      }
    }).catch(reject);
  });
}
