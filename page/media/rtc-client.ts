// This window's one connection to the video of a voice server. It exists while something is shared or watched; the back
// end carries its signalling, and the server says which stream belongs to whom.
import { orvaneInvoke, orvaneOn } from '../bridge';
import { errorText, isUnknownCommandError } from '../bridge/errors';
import type {
  RtcIceCandidate,
  RtcSessionDescription,
  RtcStreamAssignment,
  VideoBroadcastType,
  Visit,
} from '../contract';
import { t } from '../i18n';
import { type Deferred, deferred } from '../lib/deferred';
import { here } from '../store/access';
import { ownClientId } from './watching/broadcasts';
import { PeerConnection, type SendLimits, type Transceiver } from './peer/peer-connection';
import type { VideoSlot } from './slots';

export interface Pictures {
  /** Null while none can be shown. */
  stream: MediaStream | null;
  /** The size of what comes, when it can't be shown. */
  tooLarge?: string;
}

export interface RemoteVideo extends Pictures {
  clientId: number;
  type: VideoBroadcastType;
}

/** Voices come to the voice engine on their own way. What is known neither as one nor as a screen's sound may be either. */
export interface RemoteSound {
  /** 0 to 1. At first it is silent. */
  setVolume(volume: number): void;
  role: 'voice' | 'share' | 'unknown';
  clientId?: number;
}

const BUSY_WAIT_MS = 8000;
const ANSWER_WAIT_MS = 12000;
const RESET_PAUSE_MS = 10000;
const AUDIO_SECTIONS = 8;
/** So many can be watched, unless a server adds some. */
export const MORE_VIDEO_SECTIONS = 6;

/** What the server's assignments call the kinds of streams. */
enum Media {
  Voice,
  Whisper,
  Camera,
  Screen,
  ScreenSound,
}

type Signal = 'media:rtc-description' | 'media:rtc-ice-candidate' | 'media:rtc-session-reset';

type Listener<T> = (value: T) => void;

function listeners<T>() {
  const all = new Set<Listener<T>>();
  return {
    add(listener: Listener<T>) {
      all.add(listener);
      return () => void all.delete(listener);
    },
    tell(value: T) {
      for (const listener of [...all]) {
        try {
          listener(value);
        } catch (error) {
          console.error('[rtc] listener failed', error);
        }
      }
    },
  };
}

const number = (...values: unknown[]) => Number(values.find((value) => value !== undefined) ?? 0) || 0;
const ignore = () => {};
const released = () => new Error('RTC session released');

export class RtcClient {
  /** How many of the own slots are in use, and how many broadcasts are watched. Who uses them counts. */
  localTrackCount = 0;
  remoteWatchCount = 0;
  /** The server that it is for; before that is said, the one that is shown. */
  at: Visit | null = null;

  private peer?: PeerConnection;
  private slots?: Record<VideoSlot, Transceiver>;
  /** It sends what other programs play. */
  private soundSection?: Transceiver;
  private negotiating: Promise<unknown> = Promise.resolve();
  private waiters = new Set<Deferred<void>>();
  /** Ends the listening to what the server says about this session. */
  private unfollow: (() => void)[] = [];
  /** A description has been exchanged, so candidates may pass. */
  private isDescribed = false;
  private ownCandidates: string[] = [];
  private theirCandidates: string[] = [];
  private streams = new Map<number, { clientId: number; media: Media }>();
  private received = new Map<number, Pictures>();
  private resetAt = -Infinity;
  private resetTimer?: ReturnType<typeof setTimeout>;

  private videos = listeners<RemoteVideo>();
  private sounds = listeners<void>();
  private soundLosses = listeners<void>();
  private failures = listeners<string | null>();
  onRemoteVideo = this.videos.add;
  /** The list of `remoteSounds` has changed. */
  onSounds = this.sounds.add;
  /** The sound of other programs is no longer sent, since it can't be captured any more. */
  onProgramSoundLost = this.soundLosses.add;
  /** Gets the connection's id. The session is gone; what was shared or watched can begin anew. */
  onTransportFailure = this.failures.add;

  remoteSounds(): RemoteSound[] {
    const { peer } = this;
    return (peer?.transceivers ?? []).flatMap((transceiver) => {
      if (transceiver.kind !== 'audio' || !transceiver.remoteSsrc) return [];
      const setVolume = (volume: number) => peer!.setVolume(transceiver, volume);
      const stream = this.streams.get(transceiver.remoteSsrc);
      if (!stream) return { setVolume, role: 'unknown' };
      return stream.media === Media.ScreenSound
        ? { setVolume, role: 'share', clientId: stream.clientId }
        : { setVolume, role: 'voice' };
    });
  }

  /** What already comes from that client. */
  videoOf(clientId: number, type: VideoBroadcastType): Pictures | undefined {
    const media = type === 1 ? Media.Screen : Media.Camera;
    const found = [...this.streams].find(([, owner]) => owner.clientId === clientId && owner.media === media);
    const pictures = found && this.picturesFrom(found[0]);
    return pictures?.stream?.active || pictures?.tooLarge ? pictures : undefined; // it may have ended since
  }

  ssrcOf(slot: VideoSlot): number {
    return this.slots?.[slot].mid ? this.slots[slot].ssrc : 0;
  }

  /** Whether the server takes the slot's picture; known after a negotiation. */
  isTaken = (slot: VideoSlot): boolean => Boolean(this.slots && this.peer?.isTaken(this.slots[slot]));

  /** 0 while no programs' sound is sent, or the server doesn't take it. */
  programSoundSsrc(): number {
    const { peer, soundSection } = this;
    return soundSection && peer?.isTaken(soundSection) ? soundSection.ssrc : 0;
  }

  /** Sends what other programs play, from the next negotiation on. False when that can't be captured. */
  async sendProgramSound(): Promise<boolean> {
    return (await this.readyPeer()).sendProgramSound(this.soundSection!);
  }

  stopProgramSound(): void {
    if (this.soundSection) this.peer?.stopProgramSound(this.soundSection);
  }

  async setVideo(slot: VideoSlot, capture: string): Promise<void> {
    (await this.readyPeer()).send(this.slots![slot], capture);
  }

  clearVideo(slot: VideoSlot): void {
    if (this.slots) this.peer?.send(this.slots[slot]);
  }

  limit(slot: VideoSlot, limits: SendLimits): void {
    if (this.slots) this.peer?.limit(this.slots[slot], limits);
  }

  /** One exchange of descriptions, unless there was one. Many may want it at once. */
  async prepareForWatch(): Promise<void> {
    if (!this.isDescribed) await this.negotiate(() => !this.isDescribed);
  }

  /** Sends a new offer and waits for its answer. One at a time; asked when its turn comes whether it's still needed. */
  negotiate(isNeeded = () => true): Promise<void> {
    const peer = this.ensurePeer();
    const negotiation = this.negotiating.catch(ignore).then(async () => {
      if (peer !== this.peer) throw released();
      if (isNeeded()) await this.offer();
    });
    this.negotiating = negotiation;
    return negotiation;
  }

  releaseIfIdle(): void {
    if (this.localTrackCount > 0 || this.remoteWatchCount > 0) return;
    if (this.peer) this.send('media:rtc-session-reset', {});
    this.tearDown();
    this.at = null;
  }

  /** Without a word to the server, which is gone. */
  forceReset(): void {
    this.tearDown();
    this.localTrackCount = this.remoteWatchCount = 0;
    this.at = null;
  }

  private ensurePeer(): PeerConnection {
    if (this.peer) return this.peer;
    const peer = new PeerConnection(
      {
        onCandidate: (candidate) => this.sendCandidate(candidate),
        onState: (state, why) => state === 'failed' && this.onFailure(why),
        onTrack: (ssrc, track) => this.receive(ssrc, { stream: new MediaStream([track]) }),
        onTooLarge: (ssrc, tooLarge) => this.receive(ssrc, { tooLarge }),
        onSound: () => this.sounds.tell(),
        onProgramSoundLost: () => this.soundLosses.tell(),
      },
      this.at ?? {},
    );
    // The server knows the sections by their places.
    this.soundSection = peer.addTransceiver('audio', 'recvonly');
    for (let i = 1; i < AUDIO_SECTIONS; i++) peer.addTransceiver('audio', 'recvonly');
    this.slots = { camera: peer.addTransceiver('video', 'sendrecv'), screen: peer.addTransceiver('video', 'sendrecv') };
    for (let i = 0; i < MORE_VIDEO_SECTIONS; i++) peer.addTransceiver('video', 'recvonly');
    this.peer = peer;
    this.follow(peer);
    return peer;
  }

  private async readyPeer(): Promise<PeerConnection> {
    const peer = this.ensurePeer();
    await peer.ready;
    if (peer !== this.peer) throw released();
    return peer;
  }

  private async offer(): Promise<void> {
    const peer = await this.readyPeer();
    const isBusy = () => peer.signalingState !== 'stable';
    if (isBusy()) await this.nextDescription(BUSY_WAIT_MS).catch(ignore);
    if (peer !== this.peer) throw released();
    if (isBusy()) throw new Error(t('screenShare.busy'));
    const sdp = peer.offer();
    const answered = this.nextDescription(ANSWER_WAIT_MS);
    const refused = this.call('media:rtc-description', { mode: 'offer', sdp }).then(
      () => answered,
      (error) => {
        throw isUnknownCommandError(error) ? new Error(t('screenShare.notSupported')) : error;
      },
    );
    try {
      await Promise.race([answered, refused]);
    } catch (error) {
      // One lost answer must not block all that comes after it.
      if (peer === this.peer && peer.signalingState === 'have-local-offer') peer.rollback();
      throw error;
    }
  }

  private async nextDescription(patience: number): Promise<void> {
    const waiter = deferred();
    this.waiters.add(waiter);
    const timer = setTimeout(() => waiter.reject(new Error(t('screenShare.notConfirmed'))), patience);
    await waiter.promise.finally(() => {
      clearTimeout(timer);
      this.waiters.delete(waiter);
    });
  }

  /** As long as there is that peer: what a server still says about an ended session isn't for the next one. */
  private follow(peer: PeerConnection): void {
    const isOurs = (event: object) => {
      const named = (event as { connectionId?: string }).connectionId;
      const own = (this.at ?? here()).connectionId;
      return !named || !own || named === own;
    };
    this.unfollow = [
      orvaneOn('media:on-rtc-description', (event) => isOurs(event) && void this.onDescription(peer, event)),
      orvaneOn('media:on-rtc-ice-candidate', (event) => isOurs(event) && this.onCandidate(peer, event)),
      orvaneOn('media:on-rtc-stream-assignment', (event) => isOurs(event) && this.onAssignment(peer, event)),
      orvaneOn('media:on-rtc-stream-state', (event) => isOurs(event) && this.showVideo(number(event.streamid))),
    ];
  }

  private async onDescription(peer: PeerConnection, { mode, sdp }: RtcSessionDescription): Promise<void> {
    const isOffer = mode?.toLowerCase() === 'offer';
    if (!sdp || (!isOffer && peer.signalingState !== 'have-local-offer')) return;
    try {
      await peer.ready;
      if (peer !== this.peer) return;
      if (isOffer) {
        this.send('media:rtc-description', { mode: 'answer', sdp: peer.answer(sdp) });
      } else peer.takeAnswer(sdp);
      this.isDescribed = true;
      this.theirCandidates.splice(0).forEach((candidate) => peer.addCandidate(candidate));
      this.ownCandidates.splice(0).forEach((candidate) => this.sendCandidate(candidate));
      for (const waiter of this.waiters) waiter.resolve();
    } catch (error) {
      console.error('[rtc] description failed', error);
      if (peer !== this.peer) return;
      const failure = new Error(t('screenShare.descriptionFailed', { error: errorText(error) }));
      for (const waiter of this.waiters) waiter.reject(failure);
    }
  }

  private sendCandidate(candidate: string): void {
    // Such an address means nothing outside this machine.
    if (/\.local\b/.test(candidate)) return;
    if (!this.isDescribed) this.ownCandidates.push(candidate);
    else this.send('media:rtc-ice-candidate', candidate ? { mediaLine: 0, candidate } : {});
  }

  private onCandidate(peer: PeerConnection, event: RtcIceCandidate): void {
    const text = event.candidate?.trim();
    if (!text) return;
    const candidate = text.startsWith('candidate:') ? text : `candidate:${text}`;
    if (this.isDescribed) peer.addCandidate(candidate);
    else this.theirCandidates.push(candidate);
  }

  private onAssignment(peer: PeerConnection, event: RtcStreamAssignment): void {
    const ssrc = number(event.streamid, event.streamId) >>> 0;
    const clientId = number(event.sclid, event.clientId);
    const media = event.media === undefined ? -1 : Number(event.media);
    if (!ssrc || (clientId && !(media in Media))) return;
    const old = this.streams.get(ssrc);
    if (clientId) this.streams.set(ssrc, { clientId, media });
    else this.streams.delete(ssrc);
    // What was shown for one person must not be taken for the next one's.
    const shown = this.received.get(ssrc);
    if (old && (old.clientId !== clientId || old.media !== media) && shown?.stream) {
      shown.stream = new MediaStream(shown.stream.getVideoTracks());
    }
    const isPicture = media === Media.Camera || media === Media.Screen;
    if (clientId && clientId !== ownClientId()) peer.expect(ssrc, isPicture ? 'video' : 'audio');
    this.showVideo(ssrc);
    this.sounds.tell();
  }

  private receive(ssrc: number, news: Partial<Pictures>): void {
    this.received.set(ssrc, { stream: null, ...this.received.get(ssrc), ...news });
    this.showVideo(ssrc);
  }

  private picturesFrom(ssrc: number): Pictures | undefined {
    const { stream, tooLarge } = this.received.get(ssrc) ?? {};
    return tooLarge ? { stream: null, tooLarge } : stream ? { stream } : undefined;
  }

  private showVideo(ssrc: number): void {
    const owner = this.streams.get(ssrc);
    const pictures = this.picturesFrom(ssrc);
    if (!owner || !pictures || (owner.media !== Media.Camera && owner.media !== Media.Screen)) return;
    this.videos.tell({ clientId: owner.clientId, type: owner.media === Media.Screen ? 1 : 0, ...pictures });
  }

  private onFailure(why: string): void {
    const pause = this.resetAt + RESET_PAUSE_MS - performance.now();
    if (pause > 0) {
      this.resetTimer ??= setTimeout(() => {
        this.resetTimer = undefined;
        if (this.peer?.connectionState === 'failed') this.onFailure(why);
      }, pause);
      return;
    }
    this.resetAt = performance.now();
    console.warn(
      `[rtc] transport failed (${why}) — resetting RTC session (connection=${this.at?.connectionId ?? '?'})`,
    );
    this.send('media:rtc-session-reset', {});
    this.tearDown();
    this.localTrackCount = this.remoteWatchCount = 0;
    this.failures.tell(this.at?.connectionId ?? null);
  }

  private tearDown(): void {
    this.peer?.close();
    this.peer = this.slots = undefined;
    this.unfollow.splice(0).forEach((stop) => stop());
    clearTimeout(this.resetTimer);
    this.resetTimer = undefined;
    this.negotiating = Promise.resolve();
    this.isDescribed = false;
    this.ownCandidates = [];
    this.theirCandidates = [];
    this.streams.clear();
    this.received.clear();
    for (const waiter of this.waiters) waiter.reject(released());
    this.sounds.tell();
  }

  /** Failures show in what follows: no path is found. */
  private send(channel: Signal, payload: object): void {
    this.call(channel, payload).catch(ignore);
  }

  private call(channel: Signal, payload: object): Promise<unknown> {
    return orvaneInvoke(channel, { ...payload, ...(this.at ?? here()) } as never);
  }
}

export const rtc = new RtcClient();
