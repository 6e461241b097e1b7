// In place of getDisplayMedia, which this web view lacks, and of getUserMedia, which would hold up all windows while a
// camera doesn't answer. The full pictures never come to the page, which gets a preview.
import { orvaneInvoke } from '../../bridge';
import type { VideoSetup, Visit } from '../../contract';
import { HEAD_SIZE, readHead } from './pictures';

export interface Camera {
  id: string;
  label: string;
}

/** What the user has read about it: the desktop asks what to show, or all of it is shown. */
export type ScreenWay = Exclude<VideoSetup['capture'], 'none'>;

/** At most. */
interface PictureSize {
  width: number;
  height: number;
  frameRate: number;
}

interface Wanted {
  /** The id of one. */
  camera?: string;
  screen?: ScreenWay;
  picture: PictureSize;
  preview: PictureSize;
}

/** With one byte for each point: how much of the person is there. With four: another background, in RGBA. */
export interface Layer {
  width: number;
  height: number;
  pixels: Uint8ClampedArray<ArrayBuffer>;
}

export interface Capture {
  readonly name: string;
  end(): void;
  /** Its source has gone. */
  onGone(): void;
  preview?: ImageData;
  draw?(preview: ImageData): void;
}

/** Gets bare pictures of a camera, and lays over them what hides the room, until the signal is aborted. */
export type Cover = (bare: Layer, lay: (layer: Layer) => void, ended: AbortSignal) => void;

/** Draws the capture's preview, until the result is called. */
export function followPreview(capture: Capture, draw: (preview: ImageData) => void): () => void {
  capture.draw = draw;
  if (capture.preview) draw(capture.preview);
  return () => capture.draw === draw && (capture.draw = undefined);
}

interface News {
  cameras?: Camera[];
  state?: 'capturing' | 'cancelled' | 'ended' | 'failed';
  why?: string;
  picture?: Layer;
  /** In front of nothing that hides the room. */
  isBare?: boolean;
}

/** One order, on a line of its own to the video thread. Both end with the signal. */
async function give(order: object, at: Visit, signal: AbortSignal, take: (news: News, line: WebSocket) => void) {
  const { address } = await orvaneInvoke('media:open-road', at);
  signal.throwIfAborted();
  const line = new WebSocket(address);
  line.binaryType = 'arraybuffer';
  line.onopen = () => line.send(JSON.stringify(order));
  line.onclose = () => signal.aborted || take({ state: 'failed', why: 'The video thread has gone.' }, line);
  line.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
    if (signal.aborted) return;
    if (typeof data === 'string') return take(JSON.parse(data), line);
    line.send(JSON.stringify({ read: data.byteLength }));
    const { width, height, key: isBare } = readHead(data);
    take({ picture: { width, height, pixels: new Uint8ClampedArray(data, HEAD_SIZE) }, isBare }, line);
  };
  signal.addEventListener('abort', () => line.close());
}

function lay({ width, height, pixels }: Layer, line: WebSocket): void {
  const message = new Uint8Array(HEAD_SIZE + pixels.length);
  new Uint16Array(message.buffer, 4, 2).set([width, height]);
  message.set(pixels, HEAD_SIZE);
  line.send(message);
}

/** Rejects with "NotAllowedError" when the user or the desktop's settings forbid them. */
export function findCameras(at: Visit, signal: AbortSignal): Promise<Camera[]> {
  return new Promise((resolve, reject) => {
    give({ findCameras: true }, at, signal, ({ cameras, state, why }) => {
      if (cameras) resolve(cameras);
      else reject(new DOMException(why, state === 'cancelled' ? 'NotAllowedError' : 'NotReadableError'));
    }).catch(reject);
  });
}

/**
 * Rejects with a DOMException: "AbortError" when the user chose nothing, or the signal took the question back. With a
 * cover nothing of a camera shows until that has said where the person is.
 */
export function capture(wanted: Wanted, at: Visit, signal: AbortSignal, cover?: Cover): Promise<Capture> {
  const ended = new AbortController();
  const own: Capture = { name: crypto.randomUUID(), end: () => ended.abort(), onGone: () => {} };
  return new Promise((resolve, reject) => {
    let hasBegun = false;
    signal.addEventListener('abort', () => {
      if (!hasBegun) own.end();
      reject(signal.reason);
    });
    const order = { openCapture: { name: own.name, hidesRoom: cover !== undefined, ...wanted } };
    give(order, at, ended.signal, ({ state, why, picture, isBare }, line) => {
      if (picture && isBare) return cover?.(picture, (layer) => lay(layer, line), ended.signal);
      if (picture) {
        own.preview = new ImageData(picture.pixels, picture.width);
        return own.draw?.(own.preview);
      }
      hasBegun = state === 'capturing';
      if (hasBegun) return resolve(own);
      own.end();
      own.onGone();
      reject(new DOMException(why, state === 'cancelled' ? 'AbortError' : 'NotReadableError'));
    }).catch(reject);
  });
}
