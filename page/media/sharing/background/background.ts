// Hides what is behind the person in front of the camera. A worker does it all: loading the model alone takes seconds.
import { t } from '../../../i18n';
import { deferred } from '../../../lib/deferred';
import { endTrack } from '../../end-track';
import { paintFor } from '../../painter';
import { closeCamera } from '../cameras';
import { useSharing } from '../state';
import type { FromBackground, ToBackground } from './background-worker';

export interface Effect {
  stream: MediaStream;
  /** Of the camera too. */
  stop(): void;
}

/** The preview's worker goes on with the broadcast. */
const KEEP_MS = 20_000;

let worker: Worker | undefined;
let ending: ReturnType<typeof setTimeout> | undefined;
let last = 0;
const running = new Set<number>();

function findWorker(): Worker {
  clearTimeout(ending);
  if (!worker) {
    worker = new Worker(new URL('./background-worker.ts', import.meta.url), { type: 'module' });
    paintFor(worker);
    worker.addEventListener('message', ({ data }: MessageEvent<FromBackground>) => {
      if (data.isGuessed) useSharing.setState({ message: t('screenShare.backgroundGuessed') });
    });
  }
  return worker;
}

/** Sends it, and answers what the worker says next of that effect. */
function ask(id: number, message: ToBackground, transfer: unknown[] = []): Promise<FromBackground> {
  const { promise, resolve, reject } = deferred<FromBackground>();
  const hearing = new AbortController();
  const asked = findWorker();
  const take = ({ data }: MessageEvent<FromBackground>) => data.id === id && resolve(data);
  asked.addEventListener('message', take, { signal: hearing.signal });
  asked.addEventListener('error', ({ message: why }) => reject(new Error(why)), { signal: hearing.signal });
  asked.postMessage(message, transfer as Transferable[]);
  return promise.finally(() => hearing.abort());
}

function endWhenIdle(id: number): void {
  running.delete(id);
  if (running.size > 0) return;
  clearTimeout(ending);
  ending = setTimeout(() => {
    worker?.terminate();
    worker = undefined;
  }, KEEP_MS);
}

/** With an image that takes the background's place, else blurred. */
export async function hideBackground(camera: MediaStream, image?: HTMLImageElement): Promise<Effect> {
  const id = ++last;
  running.add(id);
  try {
    const backdrop = image && (await createImageBitmap(image));
    const track = camera.getVideoTracks()[0].clone(); // the worker takes it away from the page
    const { output } = await ask(id, { start: id, track, backdrop }, backdrop ? [track, backdrop] : [track]);
    if (!output) throw new Error(t('screenShare.error.cameraFailed')); // the camera has ended, or can't be painted
    const stop = async () => {
      endTrack(output);
      await ask(id, { stop: id }).catch(() => {}); // it has the camera open too
      closeCamera(camera);
      endWhenIdle(id);
    };
    return { stream: new MediaStream([output]), stop: () => void stop() };
  } catch (error) {
    endWhenIdle(id);
    throw error;
  }
}
