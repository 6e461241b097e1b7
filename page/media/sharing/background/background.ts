// Hides what is behind the person in front of the camera. A worker looks for them: loading the model alone takes seconds.
import { t } from '../../../i18n';
import type { Cover } from '../../peer/captures';
import type { Layer } from '../../peer/worker-messages';
import { complain } from '../state';
import type { FromFinder, ToFinder } from './person-finder';

/** Another choice in the preview finds the model loaded. */
const KEEP_MS = 20_000;
const HEIGHT = 720;

let finder: Worker | undefined;
let ending: ReturnType<typeof setTimeout> | undefined;
let users = 0;
let last = 0;

function hire(ended: AbortSignal): Worker {
  clearTimeout(ending);
  users++;
  ended.addEventListener('abort', () => {
    if (--users > 0) return;
    ending = setTimeout(() => {
      finder?.terminate();
      finder = undefined;
    }, KEEP_MS);
  });
  return (finder ??= new Worker(new URL('./person-finder.ts', import.meta.url), { type: 'module' }));
}

/** Covers the whole of a picture in that shape, and is centred. */
function backdrop(image: HTMLImageElement, shape: Layer): Layer {
  const [width, height] = [Math.round((HEIGHT * shape.width) / shape.height), HEIGHT];
  const context = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!;
  const scale = Math.max(width / image.naturalWidth, height / image.naturalHeight);
  const [w, h] = [image.naturalWidth * scale, image.naturalHeight * scale];
  context.drawImage(image, (width - w) / 2, (height - h) / 2, w, h);
  return { width, height, pixels: context.getImageData(0, 0, width, height).data };
}

/** With an image that takes the background's place, else blurred. */
export function hideBackground(image?: HTMLImageElement): Cover {
  const id = ++last;
  let worker: Worker | undefined;
  let isBusy = false;
  return (bare, lay, ended) => {
    if (!worker) {
      worker = hire(ended);
      const take = ({ data }: MessageEvent<FromFinder>) => {
        if (data.id !== id) return;
        isBusy = false;
        if (data.person) lay(data.person);
        if (data.isGuessed) complain(t('screenShare.backgroundGuessed'), 'camera');
      };
      worker.addEventListener('message', take, { signal: ended });
      if (image) lay(backdrop(image, bare));
    }
    if (isBusy) return;
    isBusy = true;
    worker.postMessage({ id, picture: new ImageData(bare.pixels, bare.width) } satisfies ToFinder);
  };
}
