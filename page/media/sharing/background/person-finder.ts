// Says where in a camera's small pictures the person is.
import type { Layer } from '../../peer/captures';
import { mixMask } from './person-mask';
import { loadSegmenter, type Segmenter } from './segmenter';

/** Comes for each picture, and asks for the next. */
export interface FromFinder {
  person?: Layer;
  /** The person is no longer looked for, so the room shows beside them. Comes once. */
  isGuessed?: boolean;
}

const SLOW_MS = 160;
const MOST_SLOW = 5;

let model: Promise<Segmenter | null> = loadSegmenter().catch((error) => {
  console.error('[backgroundBlur] MediaPipe init failed:', error);
  return null;
});
let slow = 0;
let isGuessed = false;
let running: Float32Array | undefined;

/** Where the model is missing or too slow. */
function ellipse(): Layer {
  const [width, height] = [160, 90];
  const isInside = (x: number, y: number) => Math.hypot((x / width - 0.5) / 0.34, (y / height - 0.52) / 0.48) <= 1;
  const pixels = new Uint8ClampedArray(width * height);
  for (let at = 0; at < pixels.length; at++) if (isInside(at % width, at / width)) pixels[at] = 255;
  return { width, height, pixels };
}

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
  const person = segment ? find(segment, data) : ellipse();
  const spent = performance.now() - began;
  slow = Math.max(0, slow + (spent > SLOW_MS ? 1 : -1));
  if (slow === MOST_SLOW) model = Promise.resolve(null);
  const answer: FromFinder = { person, isGuessed: !segment && !isGuessed };
  isGuessed ||= !segment;
  // It looks at most a third of the time; until then the last outline stays.
  setTimeout(() => self.postMessage(answer), 2 * spent);
};
