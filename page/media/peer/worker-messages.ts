// What a window and its media worker say to each other. One worker carries one peer connection.
import type { VideoRoad } from '../../contract';
import type { Credentials } from './description';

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
  | { open: VideoRoad; order: Order }
  | { order: Order }
  | { codecs: Record<number, string> }
  | { receive: number }
  | { drop: number }
  /** At once, whenever it `asks`. */
  | { answers: true }
  | { close: true };

export interface FromWorker {
  /** Whether the page has time for more pictures. */
  asks?: true;
  own?: Credentials;
  /** "" after the last one. */
  candidate?: string;
  state?: 'connected' | 'disconnected' | 'failed';
  why?: string;
  /** A track that shows what comes from that source. */
  output?: MediaStreamTrack;
  ssrc?: number;
  /** The size of the pictures from that source, which can't be shown; "" when they can again. */
  tooLarge?: string;
  /** Whether other programs' sound is captured. False also comes when a sound server has gone. */
  programSound?: boolean;
}
