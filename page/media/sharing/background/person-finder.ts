// Says where in a camera's small pictures the person is.
import type { Layer } from '../../peer/captures';
import { mixMask } from './person-mask';
import { loadSegmenter, type Segmenter } from './segmenter';

/** The person has moved on when it takes longer. */
const LONGEST_MS = 300;

const model: Promise<Segmenter | null> = loadSegmenter().catch((error) => {
  console.error('[backgroundBlur] MediaPipe init failed:', error);
  return null;
});
let running: Float32Array | undefined;

/** Each value becomes an average of its neighbours; three times that comes close to a soft blur. */
function soften(values: Uint8ClampedArray, width: number): void {
  for (const step of [1, width, 1, width, 1, width]) {
    const old = values.slice();
    for (let at = step; at < values.length - step; at++) values[at] = (old[at - step] + old[at] + old[at + step]) / 3;
  }
}

function find(segment: Segmenter, picture: ImageData): Layer | undefined {
  let person: Layer | undefined;
  segment(picture, (confidence, width, height) => {
    running ??= new Float32Array(confidence.length);
    mixMask(running, { confidence, width, height });
    const pixels = Uint8ClampedArray.from(running, (value) => value * 255);
    soften(pixels, width);
    person = { width, height, pixels };
  });
  return person;
}

/** Each picture is answered, with nothing where there was no time to find the person. */
self.onmessage = async ({ data }: MessageEvent<ImageData>) => {
  const segment = await model;
  const began = performance.now();
  let person: Layer | undefined;
  try {
    person = segment ? find(segment, data) : undefined;
  } catch {
    // The next picture may go better.
  }
  const spent = performance.now() - began;
  // It looks at most a third of the time.
  setTimeout(() => self.postMessage(spent < LONGEST_MS ? person : undefined), 2 * spent);
};
