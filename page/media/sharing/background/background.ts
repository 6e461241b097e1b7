// Hides what is behind the person in front of the camera. A worker looks for them.
import { t } from '../../../i18n';
import type { Cover, Layer } from '../../peer/captures';
import { complain, useSharing } from '../state';
import type { FromFinder } from './person-finder';

const HEIGHT = 720;
/** One look that takes too long is nothing to speak of. */
const MOST_IN_VAIN = 5;

/** Covers the whole of a picture in that shape, and is centred. */
function backdrop(image: HTMLImageElement, shape: Layer): Layer {
  const [width, height] = [Math.round((HEIGHT * shape.width) / shape.height), HEIGHT];
  const context = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!;
  const scale = Math.max(width / image.naturalWidth, height / image.naturalHeight);
  const [w, h] = [image.naturalWidth * scale, image.naturalHeight * scale];
  context.drawImage(image, (width - w) / 2, (height - h) / 2, w, h);
  return { width, height, pixels: context.getImageData(0, 0, width, height).data };
}

/** With an image that takes the background's place, else blurred. So is the person while nobody has found them. */
export function hideBackground(image?: HTMLImageElement): Cover {
  let finder: Worker | undefined;
  let isBusy = false;
  let inVain = 0;
  const hire = (bare: Layer, lay: (layer: Layer) => void, ended: AbortSignal) => {
    const worker = new Worker(new URL('./person-finder.ts', import.meta.url), { type: 'module' });
    worker.onmessage = ({ data }: MessageEvent<FromFinder>) => {
      const complaint = t('screenShare.allHidden');
      if (data === 'next') {
        isBusy = false;
      } else if (data === 'late') {
        if (++inVain === MOST_IN_VAIN) complain(complaint, 'camera');
      } else {
        inVain = 0;
        lay(data);
        if (useSharing.getState().message === complaint) complain('');
      }
    };
    ended.addEventListener('abort', () => worker.terminate());
    if (image) lay(backdrop(image, bare));
    return worker;
  };
  return (bare, lay, ended) => {
    finder ??= hire(bare, lay, ended);
    if (!isBusy) finder.postMessage(new ImageData(bare.pixels, bare.width));
    isBusy = true;
  };
}
