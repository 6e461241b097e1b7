// Paints the person in front of a blurred background, or of another one.
import { blur } from './blur';
import { mixMask } from './person-mask';
import { loadSegmenter, type Segmenter } from './segmenter';

export type ToBackground =
  | { start: number; backdrop?: ImageBitmap }
  /** One at a time: an answer with that id asks for the next. */
  | { paint: number; picture: ImageData }
  | { stop: number };
export interface FromBackground {
  id: number;
  /** Comes with the first picture: who gets a track earlier may never see one. */
  output?: MediaStreamTrack;
  /** The person is no longer looked for, so the room shows beside them. Comes with the id 0. */
  isGuessed?: true;
}

const SEGMENT_MS = 66;
const BACKGROUND_MS = 66;
const MODEL_SIZE = 320;
const SHRINK = 6;
const BLUR_RADIUS = 18;
const FEATHER = 2;
const SLOW_MS = 160;
const MOST_SLOW = 5;

const tell = (message: FromBackground, transfer: unknown[] = []) =>
  self.postMessage(message, { transfer: transfer as Transferable[] });

let segmenter: Promise<Segmenter | null> | undefined;

function findSegmenter(): Promise<Segmenter | null> {
  segmenter ??= loadSegmenter().catch((error) => {
    console.error('[backgroundBlur] MediaPipe init failed:', error);
    segmenter = undefined;
    return null;
  });
  return segmenter;
}

function makeLayer(width: number, height: number) {
  const canvas = new OffscreenCanvas(width, height);
  return { canvas, context: canvas.getContext('2d', { willReadFrequently: true })! };
}
type Layer = ReturnType<typeof makeLayer>;
type Picture = OffscreenCanvas;

function resize({ canvas }: Layer, width: number, height: number): void {
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
}

/** Covers the whole and is centred. */
function drawCover({ context, canvas: { width, height } }: Layer, image: ImageBitmap): void {
  const scale = Math.max(width / image.width, height / image.height);
  const [w, h] = [image.width * scale, image.height * scale];
  context.drawImage(image, (width - w) / 2, (height - h) / 2, w, h);
}

/** Where the model is missing or too slow. */
function ellipse(): Layer {
  console.info('[backgroundBlur] Using lightweight ellipse mask (ML slow/unavailable) — blur/image still applied');
  const [width, height] = [160, 90];
  const mask = makeLayer(width, height);
  mask.context.ellipse(width * 0.5, height * 0.52, width * 0.34, height * 0.48, 0, 0, 2 * Math.PI);
  mask.context.fill();
  tell({ id: 0, isGuessed: true });
  return mask;
}

class Painter {
  private output = makeLayer(2, 2);
  private person = makeLayer(2, 2);
  private small = makeLayer(2, 2);
  private input = makeLayer(2, 2);
  private camera = makeLayer(2, 2);
  private mask?: Layer;
  private running?: Float32Array;
  private model?: Segmenter | null;
  private blurredAt = -Infinity;
  private segmentsAt = 0;
  private slow = 0;

  private shown?: WritableStreamDefaultWriter<VideoFrame>;

  constructor(
    private id: number,
    private backdrop?: ImageBitmap,
  ) {
    void findSegmenter().then((model) => {
      this.model = model;
      if (!model) this.mask = ellipse();
    });
  }

  async show(frame: ImageData): Promise<void> {
    const { width, height } = frame;
    resize(this.camera, width, height);
    this.camera.context.putImageData(frame, 0, 0);
    const picture = this.camera.canvas;
    if (this.model && performance.now() >= this.segmentsAt) this.segment(this.model, picture, width, height);
    // Never the bare camera: whoever wants to hide the room isn't shown in it.
    if (!this.mask) return;
    this.paint(picture, this.mask, width, height);
    this.shown ??= this.openOutput();
    await this.shown.write(new VideoFrame(this.output.canvas, { timestamp: performance.now() * 1000 }));
  }

  private openOutput(): WritableStreamDefaultWriter<VideoFrame> {
    const { track: output, writable } = new VideoTrackGenerator();
    tell({ id: this.id, output }, [output]);
    return writable.getWriter();
  }

  private paint(picture: Picture, mask: Layer, width: number, height: number): void {
    const { output, person } = this;
    resize(output, width, height);
    this.paintBackground(picture, width, height);
    resize(person, width, height);
    person.context.globalCompositeOperation = 'copy';
    person.context.drawImage(picture, 0, 0, width, height);
    person.context.globalCompositeOperation = 'destination-in';
    person.context.imageSmoothingQuality = 'high';
    person.context.drawImage(mask.canvas, 0, 0, width, height);
    output.context.drawImage(person.canvas, 0, 0);
  }

  private paintBackground(picture: Picture, width: number, height: number): void {
    const { output, small, backdrop } = this;
    if (backdrop) return drawCover(output, backdrop);
    if (performance.now() - this.blurredAt >= BACKGROUND_MS) {
      this.blurredAt = performance.now();
      const [w, h] = [width, height].map((size) => Math.max(2, Math.round(size / SHRINK)));
      resize(small, w, h);
      small.context.drawImage(picture, 0, 0, w, h);
      const pixels = small.context.getImageData(0, 0, w, h);
      blur(pixels.data, w, h, 4, Math.max(2, BLUR_RADIUS / SHRINK));
      small.context.putImageData(pixels, 0, 0);
    }
    output.context.imageSmoothingQuality = 'high';
    output.context.drawImage(small.canvas, 0, 0, width, height);
  }

  private segment(model: Segmenter, picture: Picture, ...size: [number, number]): void {
    const began = performance.now();
    const scale = Math.min(1, MODEL_SIZE / Math.max(...size));
    const [width, height] = size.map((side) => Math.max(2, Math.round(side * scale)));
    resize(this.input, width, height);
    this.input.context.drawImage(picture, 0, 0, width, height);
    try {
      model(this.input.context.getImageData(0, 0, width, height), (...found) => this.takeMask(...found));
    } catch (error) {
      console.warn('[backgroundBlur]', error);
    }
    const spent = performance.now() - began;
    // At most a third of the time, or the picture would stutter; until then the mask stays.
    this.segmentsAt = began + Math.max(SEGMENT_MS, 3 * spent);
    this.slow = Math.max(0, this.slow + (spent > SLOW_MS ? 1 : -1));
    if (this.slow < MOST_SLOW) return;
    this.model = undefined;
    this.mask = ellipse();
  }

  private takeMask(confidence: Float32Array, width: number, height: number): void {
    if (this.running?.length !== confidence.length) this.running = new Float32Array(confidence.length);
    mixMask(this.running, { confidence, width, height });
    const alpha = Uint8ClampedArray.from(this.running, (value) => value * 255);
    blur(alpha, width, height, 1, FEATHER / 2);
    this.mask ??= makeLayer(width, height);
    resize(this.mask, width, height);
    const picture = this.mask.context.createImageData(width, height);
    alpha.forEach((value, index) => (picture.data[4 * index + 3] = value));
    this.mask.context.putImageData(picture, 0, 0);
  }
}

const painters = new Map<number, Painter>();

self.onmessage = async ({ data }: MessageEvent<ToBackground>) => {
  if ('start' in data) painters.set(data.start, new Painter(data.start, data.backdrop));
  if ('stop' in data) painters.delete(data.stop);
  if (!('paint' in data)) return;
  const painted = painters.get(data.paint)?.show(data.picture);
  await painted?.catch((error) => console.warn('[backgroundBlur]', error));
  tell({ id: data.paint });
};
