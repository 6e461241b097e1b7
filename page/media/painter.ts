// The web view has one converter of video frames for all its threads, and no lock on it. Without a graphics card the page
// needs it for every video that it shows: a worker that drew a frame meanwhile got another video's, and the page the
// worker's. So there the page draws the frames of its workers. Real cameras never need the converter, since they send frames
// in their own size, whatever is asked for. Only the web view's made-up camera does, to scale, on a thread of its own: so it
// is no good for trying out pictures. GST_DEBUG=webkitvideoframeconverter:9 names each thread that uses the converter.
import { orvaneInvoke } from '../bridge';
import type { Painted, Wanted } from './painted';

let paintsDirectly: Promise<boolean> | undefined;

/** Whether it paints videos itself, for want of a graphics card. */
export function pagePaints(): Promise<boolean> {
  return (paintsDirectly ??= orvaneInvoke('media:get-setup').then((setup) => setup.paintsDirectly));
}

async function paint(frame: VideoFrame): Promise<ImageBitmap | null> {
  return (await pagePaints()) ? createImageBitmap(frame) : null;
}

/** Before anything else listens to that worker. */
export function paintFor(worker: Worker): void {
  worker.addEventListener('message', async (event: MessageEvent<Partial<Wanted>>) => {
    const { paint: frame, id } = event.data;
    if (!frame) return;
    event.stopImmediatePropagation();
    const picture = await paint(frame).catch((error) => (console.warn('[media]', error), null));
    frame.close();
    worker.postMessage({ painted: id!, picture } satisfies Painted, picture ? [picture] : []);
  });
}
