// Paints the person in front of a blurred background, or of another one.
import { drawable } from '../../painted';
import { blur } from './blur';
import { mixMask } from './person-mask';
import { loadSegmenter, type Segmenter } from './segmenter';

export type ToBackground = { start: number; track: MediaStreamTrack; backdrop?: ImageBitmap } | { stop: number };
export interface FromBackground {
  id: number;
  /** Without one the effect has ended. */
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
type Picture = ImageBitmap | VideoFrame;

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
  private mask?: Layer;
  private running?: Float32Array;
  private model?: Segmenter | null;
  private blurredAt = -Infinity;
  private segmentsAt = 0;
  private slow = 0;

  constructor(
    private track: MediaStreamTrack,
    private backdrop?: ImageBitmap,
  ) {}

  /** `begun` is called with the first picture: who gets a track earlier may never see one. */
  async run(writer: WritableStreamDefaultWriter<VideoFrame>, begun: () => void): Promise<void> {
    void findSegmenter().then((model) => {
      this.model = model;
      if (!model) this.mask = ellipse();
    });
    const reader = new MediaStreamTrackProcessor({ track: this.track }).readable.getReader();
    try {
      for (let frame; (frame = (await reader.read()).value);) {
        if (await this.show(frame, writer).finally(() => frame!.close())) begun();
      }
    } finally {
      this.stop();
    }
  }

  stop(): void {
    this.track.stop();
  }

  /** False for a picture that isn't fit to be shown. */
  private async show(frame: VideoFrame, writer: WritableStreamDefaultWriter<VideoFrame>): Promise<boolean> {
    const { displayWidth: width, displayHeight: height } = frame;
    if (width < 2 || height < 2) return false;
    const picture = await drawable(frame);
    if (this.model && performance.now() >= this.segmentsAt) this.segment(this.model, picture, width, height);
    // Never the bare camera: whoever wants to hide the room isn't shown in it.
    if (this.mask) this.paint(picture, this.mask, width, height);
    picture.close();
    if (!this.mask) return false;
    await writer.write(new VideoFrame(this.output.canvas, { timestamp: performance.now() * 1000 }));
    return true;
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

self.onmessage = ({ data }: MessageEvent<ToBackground>) => {
  if ('stop' in data) {
    painters.get(data.stop)?.stop();
    painters.delete(data.stop);
    return tell({ id: data.stop });
  }
  const { track: output, writable } = new VideoTrackGenerator();
  const painter = new Painter(data.track, data.backdrop);
  painters.set(data.start, painter);
  let isTold = false;
  const begun = () => {
    if (!isTold) tell({ id: data.start, output }, [output]);
    isTold = true;
  };
  const run = painter.run(writable.getWriter(), begun).catch((error) => console.warn('[backgroundBlur]', error));
  void run.then(() => {
    painters.delete(data.start);
    if (!isTold) tell({ id: data.start });
  });
};
