// In place of RTCPeerConnection, which this web view lacks: as much of it as the program uses. Descriptions are plain
// data here; the transport in the program's video thread learns credentials, fingerprint, role and codecs once.
import { orvaneInvoke } from '../../bridge';
import type { Visit } from '../../contract';
import { t } from '../../i18n';
import { type Deferred, deferred } from '../../lib/deferred';
import { endTrack } from '../end-track';
import {
  type Credentials,
  type Direction,
  directionOf,
  type Kind,
  OWN_CODECS,
  readDescription,
  receives,
  type RemoteDescription,
  type RemoteSection,
  sends,
  writeDescription,
} from './description';
import type { FromWorker } from './worker-messages';
import { type MediaWorker, startWorker } from './workers';

export interface SendLimits {
  maxBitrate?: number;
  maxFramerate?: number;
  degradationPreference?: 'maintain-framerate' | 'maintain-resolution';
  priority?: 'high' | 'low';
}

/** One section of the descriptions: what it sends, and what comes back. */
export interface Transceiver {
  /** Null until a description has it. */
  mid: string | null;
  readonly kind: Kind;
  direction: Direction;
  readonly ssrc: number;
  /** The name of the capture that it sends. */
  sent?: string;
  limits: SendLimits;
  received: MediaStreamTrack | null;
  /** How loud its sound is played, 0 to 1. */
  volume: number;
  /** What the other side sends; 0 for nothing. */
  remoteSsrc: number;
  remote?: RemoteSection;
}

export type ConnectionState = 'new' | 'connected' | 'disconnected' | 'failed' | 'closed';

export interface PeerEvents {
  /** "" after the last one. */
  onCandidate(candidate: string): void;
  onState(state: ConnectionState, why: string): void;
  /** Its first picture has come, or the first of another size. */
  onTrack(ssrc: number, track: MediaStreamTrack): void;
  /** The pictures from that source have a size that can't be shown; "" when they can again. */
  onTooLarge(ssrc: number, size: string): void;
  /** Something else is heard in a section, or nothing any more. */
  onSound(): void;
  /** The sound of other programs can no longer be captured. */
  onProgramSoundLost(): void;
}

/** Its first start loads GStreamer. Beyond that something hangs, and a new connection may do better. */
const READY_WITHIN_MS = 10_000;
/** A server's offers may add to the own sections, and none ever goes. */
const MOST_SECTIONS = 200;
const PROGRAM_SOUND_WITHIN_MS = 3000;

const unconnected = () => new Error(t('screenShare.noConnection'));
const randomSsrc = () => (crypto.getRandomValues(new Uint32Array(1))[0] >>> 1) + 1;

export class PeerConnection {
  signalingState: 'stable' | 'have-local-offer' = 'stable';
  connectionState: ConnectionState = 'new';
  /** In the order of the descriptions' sections, those without one last. */
  readonly transceivers: Transceiver[] = [];

  /** Before it nothing can be described. Rejects, in the user's words, when the transport can't be had. */
  readonly ready: Promise<void>;

  private worker?: MediaWorker;
  private own!: Credentials;
  private opening = deferred<Credentials>();
  private version = 0;
  private isGathering = false;
  private isDescribed = false;
  /** Who begins the encryption is settled with the first description. */
  private role: 'active' | 'passive' = 'active';
  private capturing?: Deferred<boolean>;

  constructor(
    private events: PeerEvents,
    at: Partial<Visit>,
  ) {
    const late = () => {
      this.become('failed', 'The video thread does not answer.');
      this.opening.reject(unconnected());
    };
    const timer = setTimeout(late, READY_WITHIN_MS);
    this.open(at).catch(this.opening.reject);
    this.ready = this.opening.promise.finally(() => clearTimeout(timer)).then((own) => void (this.own = own));
    this.ready.catch((error) => this.become('failed', String(error?.message ?? error)));
  }

  addTransceiver(kind: Kind, direction: Direction): Transceiver {
    const transceiver: Transceiver = {
      mid: null,
      kind,
      direction,
      ssrc: randomSsrc(),
      limits: {},
      received: null,
      volume: 0,
      remoteSsrc: 0,
    };
    this.transceivers.push(transceiver);
    return transceiver;
  }

  /** From here on the offer stands, until it is answered or rolled back. */
  offer(): string {
    this.transceivers.forEach((transceiver, index) => (transceiver.mid ??= `${index}`));
    const sections = this.transceivers.map((own) => ({ ...own, mid: own.mid!, refused: false }));
    this.signalingState = 'have-local-offer';
    this.gather(true);
    return writeDescription({ sections, setup: 'actpass', version: ++this.version }, this.own);
  }

  rollback(): void {
    this.signalingState = 'stable';
    if (!this.isDescribed) for (const transceiver of this.transceivers) transceiver.mid = null;
  }

  takeAnswer(sdp: string): void {
    this.takeDescription(sdp);
    this.signalingState = 'stable';
    this.applySending();
  }

  /** The other side's offer always wins over an own one. */
  answer(sdp: string): string {
    this.rollback();
    const sections = this.takeDescription(sdp).map(({ mid, kind, direction, ssrc, remote }) => {
      const both = directionOf(
        sends(direction) && receives(remote!.direction),
        receives(direction) && sends(remote!.direction),
      );
      return { mid: mid!, kind, direction: both, ssrc, refused: remote!.refused };
    });
    this.applySending();
    this.gather(false);
    return writeDescription({ sections, setup: this.role, version: ++this.version }, this.own);
  }

  addCandidate(candidate: string): void {
    // The transport speaks UDP only.
    if (/ udp /i.test(candidate)) this.worker?.order({ candidate });
  }

  send(transceiver: Transceiver, capture?: string): void {
    transceiver.sent = capture;
    this.tellSender(transceiver);
  }

  limit(transceiver: Transceiver, limits: SendLimits): void {
    transceiver.limits = { ...transceiver.limits, ...limits };
    this.tellSender(transceiver);
  }

  /** The voice engine plays it. Sound that nobody is to hear isn't even decoded. */
  setVolume(transceiver: Transceiver, volume: number): void {
    if (transceiver.volume === volume || !transceiver.remoteSsrc) return;
    transceiver.volume = volume;
    this.worker?.order({ sound: transceiver.remoteSsrc, volume });
  }

  /** Whether the sound of other programs can be had. The next descriptions offer it in that section. */
  async sendProgramSound(transceiver: Transceiver): Promise<boolean> {
    const capturing = (this.capturing = deferred<boolean>());
    this.worker?.order({ captureSound: true });
    const late = setTimeout(() => capturing.resolve(false), PROGRAM_SOUND_WITHIN_MS);
    const isThere = await capturing.promise.finally(() => clearTimeout(late));
    if (isThere) transceiver.direction = 'sendrecv';
    else this.stopProgramSound(transceiver);
    return isThere;
  }

  stopProgramSound(transceiver: Transceiver): void {
    this.capturing?.resolve(false);
    transceiver.direction = 'recvonly';
    this.worker?.order({ captureSound: false });
    this.tellSender(transceiver);
  }

  /** Whether the other side takes what that section sends. */
  isTaken({ direction, remote }: Transceiver): boolean {
    return Boolean(sends(direction) && remote && receives(remote.direction) && remote.sent);
  }

  /** A server may announce its streams one by one, and not in its descriptions. */
  expect(ssrc: number, kind: Kind): void {
    if (this.transceivers.some(({ remoteSsrc }) => remoteSsrc === ssrc)) return;
    const free = this.transceivers.find(
      (own) => own.kind === kind && own.remoteSsrc === 0 && own.remote?.ssrc === 0 && sends(own.remote.direction),
    );
    if (free) this.receive(free, ssrc);
  }

  close(): void {
    this.connectionState = 'closed';
    this.opening.reject(unconnected()); // whoever still waits for it must not wait for ever
    this.worker?.close();
    for (const { received } of this.transceivers) if (received) endTrack(received);
    this.capturing?.resolve(false);
  }

  private async open(at: Partial<Visit>): Promise<void> {
    const road = await orvaneInvoke('media:open-road', at);
    if (this.connectionState === 'closed') throw unconnected();
    const first = { openPeer: { ...road, onlyAddress: road.localAddress, connectionId: at.connectionId } };
    this.worker = startWorker(road, first, (message) => {
      if (message.own) this.opening.resolve(message.own);
      if (message.state === 'failed') this.opening.reject(unconnected()); // why is for the log
      this.take(message);
    });
  }

  private take({ output, ssrc, tooLarge, programSound, candidate, state, why = '' }: FromWorker): void {
    if (this.connectionState === 'closed') return;
    if (programSound !== undefined) this.capturing?.resolve(programSound);
    if (programSound === false) this.events.onProgramSoundLost();
    if (tooLarge !== undefined) this.events.onTooLarge(ssrc!, tooLarge);
    const shown = output && this.transceivers.find((own) => own.remoteSsrc === ssrc);
    if (shown) {
      const old = shown.received;
      shown.received = output;
      this.events.onTrack(shown.remoteSsrc, output);
      if (old) endTrack(old);
    } else if (output) endTrack(output);
    if (candidate !== undefined) this.events.onCandidate(candidate);
    if (state === 'connected' || state === 'disconnected' || state === 'failed') this.become(state, why);
  }

  private become(state: ConnectionState, why: string): void {
    if (this.connectionState === state || this.connectionState === 'closed') return;
    this.connectionState = state;
    this.events.onState(state, why);
  }

  private gather(controlling: boolean): void {
    if (!this.isGathering) this.worker?.order({ gather: controlling });
    this.isGathering = true;
  }

  private transceiverOf({ mid, kind }: RemoteSection): Transceiver {
    const found =
      this.transceivers.find((own) => own.mid === mid) ??
      this.transceivers.find((own) => own.mid === null && own.kind === kind) ??
      this.addTransceiver(kind, 'recvonly');
    found.mid = mid;
    return found;
  }

  /** Gives the sections that it has, in its order. */
  private takeDescription(sdp: string): Transceiver[] {
    const remote = readDescription(sdp);
    const known = new Set(this.transceivers.map(({ mid }) => mid));
    const added = remote.sections.filter(({ mid }) => !known.has(mid)).length;
    if (this.transceivers.length + added > MOST_SECTIONS) {
      // A new session begins with none.
      this.become('failed', `${this.transceivers.length + added} sections`);
      throw new Error(t('screenShare.descriptionTooLong'));
    }
    if (!this.isDescribed) this.start(remote);
    this.isDescribed = true;
    const described = remote.sections.map((section) => {
      const transceiver = this.transceiverOf(section);
      transceiver.remote = section;
      if (!sends(section.direction)) this.receive(transceiver, 0);
      else if (section.ssrc) this.receive(transceiver, section.ssrc);
      return transceiver;
    });
    // Later offers have to keep the order of the sections.
    const others = this.transceivers.filter((transceiver) => !described.includes(transceiver));
    this.transceivers.splice(0, Infinity, ...described, ...others);
    remote.candidates.forEach((candidate) => this.addCandidate(candidate));
    return described;
  }

  private start({ sections, candidates: _, setup, ...transport }: RemoteDescription): void {
    const codecs = Object.assign({}, ...sections.map((section) => section.codecs), OWN_CODECS);
    this.worker?.post({ codecs });
    this.role = setup === 'active' ? 'passive' : 'active';
    this.worker?.order({ start: { ...transport, dtlsClient: this.role === 'active', codecs } });
  }

  private receive(transceiver: Transceiver, ssrc: number): void {
    const { remoteSsrc: old, kind } = transceiver;
    if (ssrc === old) return;
    if (kind === 'audio') {
      this.setVolume(transceiver, 0);
      transceiver.remoteSsrc = ssrc;
      return this.events.onSound();
    }
    transceiver.remoteSsrc = ssrc;
    if (old) this.worker?.post({ drop: old });
    if (transceiver.received) endTrack(transceiver.received);
    transceiver.received = null;
    if (ssrc) this.worker?.post({ receive: ssrc });
  }

  private applySending(): void {
    // Of the sounds one at most is sent, and a word about another would end it.
    const senders = this.transceivers.filter(({ kind, direction }) => kind === 'video' || sends(direction));
    for (const transceiver of senders) this.tellSender(transceiver);
  }

  private tellSender(transceiver: Transceiver): void {
    const { ssrc, sent, remote, limits, kind } = transceiver;
    const payloadType = this.isTaken(transceiver) ? remote?.sent : undefined;
    if (kind === 'audio') this.worker?.order({ soundSender: ssrc, payloadType });
    else
      this.worker?.order({
        sender: ssrc,
        payloadType: sent ? payloadType : undefined,
        capture: sent,
        ...limits,
      });
  }
}
