// What a window and its media worker say to each other. One worker carries one peer connection or one capture.
import type { Credentials } from './description';

export interface Camera {
  id: string;
  label: string;
}

/** At most. */
interface PictureSize {
  width: number;
  height: number;
  frameRate: number;
}

/** With one byte for each point: how much of the person is there. With four: another background, in RGBA. */
export interface Layer {
  width: number;
  height: number;
  pixels: Uint8ClampedArray<ArrayBuffer>;
}

export interface CaptureOrder {
  name: string;
  /** The id of one. Without it the user chooses something of the screen. */
  camera?: string;
  /** `bare` pictures come, and nothing else until a layer says where the person is. */
  hidesRoom?: boolean;
  picture: PictureSize;
  preview: PictureSize;
}

interface SenderOrder {
  sender: number;
  /** Without one nothing is sent. */
  payloadType?: number;
  /** Whose pictures it sends. */
  capture?: string;
  maxBitrate?: number;
  maxFramerate?: number;
  degradationPreference?: string;
  priority?: string;
}

/** For the program's video thread. */
export type Order =
  | { openPeer: { stunAddress?: string; stunPort?: number; onlyAddress: string; connectionId?: string } }
  | { openCapture: CaptureOrder }
  | { findCameras: true }
  | { gather: boolean }
  | { start: object }
  | { candidate: string }
  | { keyWanted: number }
  /** How loud it is, 0 to 1. */
  | { sound: number; volume: number }
  /** What other programs play; `programSound` answers. */
  | { captureSound: boolean }
  /** Without a payload type it isn't sent. */
  | { soundSender: number; payloadType?: number }
  | { read: number }
  | SenderOrder;

export type ToWorker =
  | { open: string; order: Order }
  | { order: Order }
  | { codecs: Record<number, string> }
  | { receive: number }
  | { drop: number }
  | { layer: Layer }
  /** At once, whenever it `asks`. */
  | { answers: true }
  /** There is no graphics card to do it. */
  | { pagePaints: boolean }
  | { close: true };

export interface FromWorker {
  /** Whether the page has time for more pictures. */
  asks?: true;
  own?: Credentials;
  /** "" after the last one. */
  candidate?: string;
  state?: 'connected' | 'disconnected' | 'failed' | 'capturing' | 'cancelled' | 'ended';
  why?: string;
  /** A track that shows what comes from that source. */
  output?: MediaStreamTrack;
  ssrc?: number;
  /** The size of the pictures from that source, which can't be shown; "" when they can again. */
  tooLarge?: string;
  /** Whether other programs' sound is captured. False also comes when a sound server has gone. */
  programSound?: boolean;
  cameras?: Camera[];
  /** Of a capture, some times a second. */
  preview?: Layer;
  bare?: Layer;
}
