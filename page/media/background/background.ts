// Hides what is behind the person in front of the camera. Everything happens in the page.
import type { ImageSegmenter } from '@mediapipe/tasks-vision';
import { t } from '../../i18n';
import { blur } from './blur';
import { mixMask } from './person-mask';

export interface Effect {
  stream: MediaStream;
  /** The camera itself goes on. */
  stop(): void;
}

const FRAME_RATE = 30;
const SEGMENT_MS = 66;
const BACKGROUND_MS = 66;
const MODEL_SIZE = 320;
const SHRINK = 6;
const BLUR_RADIUS = 18;
const FEATHER = 2;
const SLOW_MS = 160;
const MOST_SLOW = 5;

let segmenter: Promise<ImageSegmenter | null> | undefined;
let lastTime = 0;

function findSegmenter(): Promise<ImageSegmenter | null> {
  segmenter ??= import('./segmenter')
    .then(({ loadSegmenter }) => loadSegmenter())
    .catch((error) => {
      console.error('[backgroundBlur] MediaPipe init failed:', error);
      segmenter = undefined;
      return null;
    });
  return segmenter;
}

function makeCanvas(width: number, height: number) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  return { canvas, context: canvas.getContext('2d', { willReadFrequently: true })! };
}
type Layer = ReturnType<typeof makeCanvas>;

function resize({ canvas }: Layer, width: number, height: number): void {
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
}

/** Covers the whole and is centred. */
function drawCover({ context, canvas: { width, height } }: Layer, image: HTMLImageElement): void {
  const scale = Math.max(width / image.naturalWidth, height / image.naturalHeight);
  const [w, h] = [image.naturalWidth * scale, image.naturalHeight * scale];
  context.drawImage(image, (width - w) / 2, (height - h) / 2, w, h);
}

class Painter {
  private video = Object.assign(document.createElement('video'), { muted: true, playsInline: true });
  private output = makeCanvas(640, 480);
  private person = makeCanvas(640, 480);
  private small = makeCanvas(2, 2);
  private input = makeCanvas(2, 2);
  private mask?: Layer;
  private running?: Float32Array;
  private blurredAt = -Infinity;
  private slow = 0;
  private timers = new Set<ReturnType<typeof setTimeout>>();
  private isOver = false;

  constructor(
    private camera: MediaStream,
    private image?: HTMLImageElement,
  ) {}

  async start(): Promise<Effect> {
    this.video.srcObject = this.camera;
    await this.video.play();
    this.paint();
    void this.follow();
    return { stream: this.output.canvas.captureStream(FRAME_RATE), stop: () => this.stop() };
  }

  private stop(): void {
    this.isOver = true;
    this.timers.forEach(clearTimeout);
    this.video.srcObject = null;
  }

  private again(after: number, work: () => void): void {
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      if (!this.isOver) work();
    }, after);
    this.timers.add(timer);
  }

  private paint(): void {
    const began = performance.now();
    const [width, height] = [this.video.videoWidth || 640, this.video.videoHeight || 480];
    if (width >= 2 && height >= 2 && this.video.readyState >= 2) this.paintFrame(width, height);
    // On a slow machine fewer pictures come, and the page still answers.
    const spent = performance.now() - began;
    this.again(Math.max(4, 1000 / FRAME_RATE - spent, spent), () => this.paint());
  }

  private paintFrame(width: number, height: number): void {
    const { output, person, mask, video } = this;
    resize(output, width, height);
    resize(person, width, height);
    this.paintBackground(width, height);
    if (!mask) return; // never the bare camera: whoever wants to hide the room isn't shown in it
    person.context.globalCompositeOperation = 'copy';
    person.context.drawImage(video, 0, 0, width, height);
    person.context.globalCompositeOperation = 'destination-in';
    person.context.imageSmoothingQuality = 'high';
    person.context.drawImage(mask.canvas, 0, 0, width, height);
    output.context.drawImage(person.canvas, 0, 0);
  }

  private paintBackground(width: number, height: number): void {
    const { output, small, video, image } = this;
    if (image) {
      output.context.fillStyle = '#101218';
      output.context.fillRect(0, 0, width, height);
      drawCover(output, image);
      return;
    }
    if (performance.now() - this.blurredAt >= BACKGROUND_MS) {
      this.blurredAt = performance.now();
      const [w, h] = [Math.max(2, Math.round(width / SHRINK)), Math.max(2, Math.round(height / SHRINK))];
      resize(small, w, h);
      small.context.drawImage(video, 0, 0, w, h);
      const pixels = small.context.getImageData(0, 0, w, h);
      blur(pixels.data, w, h, 4, Math.max(2, BLUR_RADIUS / SHRINK));
      small.context.putImageData(pixels, 0, 0);
    }
    output.context.imageSmoothingQuality = 'high';
    output.context.drawImage(small.canvas, 0, 0, width, height);
  }

  private async follow(): Promise<void> {
    const found = await findSegmenter();
    if (this.isOver) return;
    if (found) this.segment(found);
    else this.useEllipse();
  }

  private segment(model: ImageSegmenter): void {
    const began = performance.now();
    const { videoWidth, videoHeight } = this.video;
    const scale = Math.min(1, MODEL_SIZE / Math.max(videoWidth, videoHeight, 1));
    try {
      if (videoWidth > 0) {
        const [width, height] = [videoWidth * scale, videoHeight * scale].map((size) => Math.max(2, Math.round(size)));
        resize(this.input, width, height);
        this.input.context.drawImage(this.video, 0, 0, width, height);
        lastTime = Math.max(lastTime + 1, began); // the model wants ever later times
        model.segmentForVideo(this.input.canvas, lastTime, ({ confidenceMasks = [] }) => {
          const found = confidenceMasks[1] ?? confidenceMasks[0];
          if (found) this.takeMask(found.getAsFloat32Array(), found.width, found.height);
        });
        this.slow = Math.max(0, this.slow + (performance.now() - began > SLOW_MS ? 1 : -1));
      }
    } catch (error) {
      console.warn('[backgroundBlur]', error);
    }
    if (this.slow >= MOST_SLOW) this.useEllipse();
    else {
      // At most a third of the time, or the page would stall; until then the mask stays.
      const spent = performance.now() - began;
      this.again(Math.max(16, SEGMENT_MS - spent, 2 * spent), () => this.segment(model));
    }
  }

  private takeMask(confidence: Float32Array, width: number, height: number): void {
    if (this.running?.length !== confidence.length) this.running = new Float32Array(confidence.length);
    mixMask(this.running, { confidence, width, height });
    const alpha = Uint8ClampedArray.from(this.running, (value) => value * 255);
    blur(alpha, width, height, 1, FEATHER / 2);
    this.mask ??= makeCanvas(width, height);
    resize(this.mask, width, height);
    const picture = this.mask.context.createImageData(width, height);
    alpha.forEach((value, index) => picture.data.set([255, 255, 255, value], 4 * index));
    this.mask.context.putImageData(picture, 0, 0);
  }

  /** Where the model is missing or too slow. */
  private useEllipse(): void {
    console.info('[backgroundBlur] Using lightweight ellipse mask (ML slow/unavailable) — blur/image still applied');
    const [width, height] = [160, 90];
    this.mask = makeCanvas(width, height);
    const { context } = this.mask;
    context.fillStyle = '#fff';
    context.beginPath();
    context.ellipse(width * 0.5, height * 0.52, width * 0.34, height * 0.48, 0, 0, 2 * Math.PI);
    context.fill();
  }
}

/** With an image that takes the background's place, else blurred. */
export function hideBackground(camera: MediaStream, image?: HTMLImageElement): Promise<Effect> {
  return new Painter(camera, image).start();
}

export async function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.crossOrigin = 'anonymous';
  image.src = address;
  await image.decode().catch(() => {
    throw new Error(t('screenShare.backgroundNotLoaded'));
  });
  if (!image.naturalWidth || !image.naturalHeight) throw new Error(t('screenShare.backgroundInvalid'));
  return image;
}

/** A chosen file as a JPEG data URL that fits 1920 x 1080. */
export async function shrinkImage(file: File): Promise<string> {
  const address = URL.createObjectURL(file);
  try {
    const image = await loadImage(address);
    const scale = Math.min(1, 1920 / image.naturalWidth, 1080 / image.naturalHeight);
    const { canvas, context } = makeCanvas(
      Math.round(image.naturalWidth * scale),
      Math.round(image.naturalHeight * scale),
    );
    context.drawImage(image, 0, 0, canvas.width, canvas.height);
    return canvas.toDataURL('image/jpeg', 0.88);
  } finally {
    URL.revokeObjectURL(address);
  }
}
