// Hides what is behind the person in front of the camera. A worker does it all: loading the model alone takes seconds.
import { t } from '../../../i18n';
import { deferred } from '../../../lib/deferred';
import { endTrack } from '../../end-track';
import { followPreview } from '../../peer/captures';
import { complain } from '../state';
import type { FromBackground, ToBackground } from './background-worker';

export interface Effect {
  stream: MediaStream;
  /** The camera goes on. */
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
    worker.addEventListener('message', ({ data }: MessageEvent<FromBackground>) => {
      if (data.isGuessed) complain(t('screenShare.backgroundGuessed'), 'camera');
    });
  }
  return worker;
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

/** With an image that takes the background's place, else blurred. Answers with the first picture. */
export async function hideBackground(camera: MediaStream, image?: HTMLImageElement): Promise<Effect> {
  const id = ++last;
  const [track] = camera.getVideoTracks();
  const { promise: begun, resolve, reject } = deferred<MediaStreamTrack>();
  const over = new AbortController();
  const { signal } = over;
  running.add(id);
  const stop = () => {
    over.abort();
    endWhenIdle(id);
  };
  try {
    const backdrop = image && (await createImageBitmap(image));
    const painter = findWorker();
    const say = (message: ToBackground, transfer: Transferable[] = []) => painter.postMessage(message, transfer);
    let isBusy = false;
    const take = ({ data }: MessageEvent<FromBackground>) => {
      if (data.id !== id) return;
      isBusy = false;
      if (data.output) resolve(data.output);
    };
    painter.addEventListener('message', take, { signal });
    painter.addEventListener('error', ({ message }) => reject(new Error(message)), { signal });
    track.addEventListener('ended', () => reject(new Error(t('screenShare.error.cameraFailed'))), { signal });
    say({ start: id, backdrop }, backdrop ? [backdrop] : []);
    const unfollow = followPreview(track, (picture) => {
      if (isBusy) return;
      isBusy = true;
      say({ paint: id, picture });
    });
    signal.addEventListener('abort', () => {
      unfollow();
      say({ stop: id });
    });
    const output = await begun;
    signal.addEventListener('abort', () => endTrack(output));
    track.addEventListener('ended', () => output.dispatchEvent(new Event('ended')), { signal });
    return { stream: new MediaStream([output]), stop };
  } catch (error) {
    stop();
    throw error;
  }
}
