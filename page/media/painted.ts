// In a worker: frames of the user's camera, as pictures that can be drawn there. See painter.ts.

export interface Wanted {
  paint: VideoFrame;
  id: number;
}
export interface Painted {
  painted: number;
  /** Null where the worker may draw the frame itself. */
  picture: ImageBitmap | null;
}

let byPage = true;
let last = 0;
const waiting = new Map<number, (picture: ImageBitmap | null) => void>();

self.addEventListener('message', (event: MessageEvent<Partial<Painted>>) => {
  const { painted, picture = null } = event.data;
  if (painted === undefined) return;
  event.stopImmediatePropagation();
  waiting.get(painted)?.(picture);
  waiting.delete(painted);
});

/** Whoever asks closes both. */
export async function drawable(frame: VideoFrame): Promise<ImageBitmap | VideoFrame> {
  if (!byPage) return frame;
  const wanted: Wanted = { paint: frame.clone(), id: ++last };
  const picture = await new Promise<ImageBitmap | null>((resolve) => {
    waiting.set(wanted.id, resolve);
    self.postMessage(wanted, { transfer: [wanted.paint] });
  });
  byPage = picture !== null;
  return picture ?? frame;
}
