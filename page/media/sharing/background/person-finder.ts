// Says where in a camera's small pictures the person is.
import type { Layer } from '../../peer/captures';
import { mixMask } from './person-mask';
import { loadSegmenter, type Segmenter } from './segmenter';

/** Comes for each picture, and at last "next" when it is time for another one. */
export type FromFinder = Layer | 'late' | 'next';

/** After that the person has moved on. */
const LONGEST_MS = 160;

const model: Promise<Segmenter | null> = loadSegmenter().catch((error) => {
  console.error('[backgroundBlur] MediaPipe init failed:', error);
  return null;
});
let running: Float32Array | undefined;
let problem = '';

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

self.onmessage = async ({ data }: MessageEvent<ImageData>) => {
  const segment = await model;
  const began = performance.now();
  let person: Layer | undefined;
  try {
    person = segment ? find(segment, data) : undefined;
  } catch (error) {
    if (String(error) !== problem) console.error('[backgroundBlur]', (problem = String(error)));
  }
  const spent = performance.now() - began;
  const tell = (news: FromFinder) => self.postMessage(news);
  tell(person && spent < LONGEST_MS ? person : 'late');
  // It looks at most a third of the time.
  setTimeout(() => tell('next'), 2 * spent);
};
