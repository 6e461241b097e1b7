// Hosting a video for others, or following somebody who does.
import { create } from 'zustand';
import { orvaneInvoke, orvaneOn } from '../../bridge';
import { errorText } from '../../bridge/errors';
import type { Visit, WatchTogetherMessage, WatchTogetherNotify } from '../../contract';
import { readText, writeSetting } from '../../lib/settings';
import { clientIdOf, nicknameOf, ownNode, uniqueIdOf } from '../../services/tree/nodes';
import { mainStore, useMainStore } from '../../store';
import { here, isOfActiveConnection, isShown } from '../../store/access';
import { videoIdOf, watchUrl } from './links';
import { Player, type Status } from './player';
import { isSame, type Room, takeReport, timeOf, useRooms } from './rooms';

const REPORT_MS = 5000;
const SAMPLE_MS = 500;
const OWN_SEEK_S = 1.5;
const DRIFT_S = 3;
const SMALL_DRIFT_S = 0.5;
const CORRECTION_PAUSE_MS = 8000;
const QUIET_MS = 1500;
const QUIET_AT_START_MS = 4000;
const CONTROL_SEEK_S = 1;
const AFTER_CONTROL_MS = 250;
const PLAYER_PATIENCE_MS = 10_000;
const GUEST_CONTROL_KEY = 'orvane.settings.watchTogether.guestControl';

interface SessionState {
  mode: 'host' | 'follow' | null;
  videoId: string | null;
  /** The followed host, as last reported. */
  host: Room | null;
  status: Status;
  guestControl: boolean;
  error: string;
  /** The player has not answered for a while. */
  isPlayerSilent: boolean;
}

export const useSession = create<SessionState>(() => ({
  mode: null,
  videoId: null,
  host: null,
  status: 'paused',
  guestControl: readText(GUEST_CONTROL_KEY) !== 'false',
  error: '',
  isPlayerSilent: false,
}));

const state = useSession.getState;
const set = useSession.setState;

/** Where the own channel watches. */
let at: Visit = {};
let player: Player | undefined;
/** Until then the player's changes are our own doing, and nobody is told. */
let quietUntil = 0;
/** What the followed host last said. */
let applied: Room | undefined;
let correctedAt = -Infinity;
let sample: { time: number; at: number } | undefined;

const isQuiet = () => performance.now() < quietUntil;
const beQuiet = (time = QUIET_MS) => (quietUntil = Math.max(quietUntil, performance.now() + time));

export function ownIdentity() {
  const own = ownNode(mainStore().tree);
  const clientId = own && clientIdOf(own);
  const uniqueId = uniqueIdOf(own);
  return own && clientId && uniqueId ? { clientId, uniqueId, name: nicknameOf(own) } : undefined;
}

const hasLeftTab = () => !isShown(at);

/** Into the own list, as if it had come from the server. False when nobody knows who the user is. */
function note(message: WatchTogetherMessage): boolean {
  const own = ownIdentity();
  if (!own) return false;
  const { clientId, uniqueId: clientUniqueId, name: clientName } = own;
  takeReport({ message, clientId, clientUniqueId, clientName, timestamp: Date.now() });
  return true;
}

function send(message: WatchTogetherMessage): void {
  // The tree and the rooms are those of the active connection.
  if (!hasLeftTab() && !note(message)) return;
  // Nobody waits for a goodbye that can't be said any more.
  const isHere = () => !hasLeftTab() && state().mode !== null;
  orvaneInvoke('media:watch-together-send', { ...message, ...at }).then(
    () => isHere() && set({ error: '' }),
    (error) => isHere() && set({ error: errorText(error) }),
  );
}

/** Until the player is ready, it will begin where the host is. */
function position(): number {
  if (player?.isReady) return Math.max(0, player.time());
  const { host } = state();
  return host ? timeOf(host, Date.now()) : 0;
}

function ownReport(): WatchTogetherMessage | undefined {
  const { mode, videoId, host, status, guestControl } = state();
  if (!mode || !videoId) return undefined;
  const common = { videoUrl: watchUrl(videoId), status: { status, time: position() } };
  const following =
    mode === 'host'
      ? { followingId: 0, followingUniqueId: '', guestControl }
      : { followingId: host!.clientId, followingUniqueId: host!.uniqueId };
  return { type: 'update-status', payload: { ...common, ...following } };
}

export function report(): void {
  const message = ownReport();
  if (message) send(message);
}

/** The frame of another video gets a player of its own. */
function show(next: Pick<SessionState, 'videoId'> & Partial<SessionState>): void {
  if (next.videoId !== state().videoId) player = undefined;
  applied = sample = undefined;
  set(next);
}

function begin(next: Pick<SessionState, 'mode' | 'videoId' | 'host' | 'status'>): void {
  at = here();
  show({ ...next, error: '' });
  report();
}

export function hostVideo(videoId: string): void {
  begin({ mode: 'host', host: null, status: 'paused', videoId });
}

export function follow(host: Room): void {
  const videoId = videoIdOf(host.videoUrl);
  const own = ownIdentity();
  if (!videoId || (own && isSame(own, host))) return;
  begin({ mode: 'follow', host, status: host.status, videoId });
  applyHost(host, true);
}

export function stopWatching(): void {
  if (state().mode) send({ type: 'player-closed', payload: {} });
  set({ mode: null, videoId: null, host: null, status: 'paused' });
}

export function setGuestControl(guestControl: boolean): void {
  writeSetting(GUEST_CONTROL_KEY, guestControl);
  set({ guestControl });
  report();
}

/** Brings the own player to where the host is. Small drifts are left alone, for each seek stutters. */
function applyHost(host: Room, isForced: boolean): void {
  if (!player?.isReady) return;
  const isNews = applied?.time !== host.time || applied.status !== host.status;
  if (!isNews && !isForced) return;
  const isJump = isNews && applied && Math.abs(host.time - timeOf(applied, host.updated)) > DRIFT_S;
  if (isNews) applied = host;
  const now = performance.now();
  const isPlaying = host.status === 'playing';
  const target = timeOf(host, Date.now());
  const drift = Math.abs(player.time() - target);
  const isDue = (!isPlaying || drift > DRIFT_S) && now - correctedAt > CORRECTION_PAUSE_MS;
  if (drift > SMALL_DRIFT_S && (isForced || isJump || isDue)) {
    beQuiet();
    player.seek(target);
    correctedAt = now;
  }
  if (isPlaying === (player.status === 'playing')) return;
  beQuiet();
  if (isPlaying) player.play();
  else player.pause();
}

/** A follower has used the own player. */
function onOwnControl(isSeek: boolean): void {
  const { host, status } = state();
  if (!host || isQuiet() || (!isSeek && status === host.status)) return;
  if (!host.guestControl) return applyHost(host, true);
  send({
    type: 'control',
    payload: {
      followingId: host.clientId,
      followingUniqueId: host.uniqueId,
      status: { status, time: position() },
    },
  });
}

function onOwnChange(isSeek: boolean): void {
  if (state().mode === 'host') report();
  else onOwnControl(isSeek);
}

function obeyGuest({ message, clientId, clientUniqueId: uniqueId }: WatchTogetherNotify): void {
  const own = ownIdentity();
  const { followingId, followingUniqueId, status } = message.payload;
  const { mode, guestControl } = state();
  if (message.type !== 'control' || !status || !own || mode !== 'host' || !guestControl || !player) return;
  const room = useRooms.getState().rooms.find((known) => isSame(known, own));
  const isMeant = followingId === own.clientId && followingUniqueId === own.uniqueId;
  if (!isMeant || !room?.followers.some((guest) => isSame(guest, { clientId, uniqueId }))) return;
  beQuiet();
  if (status.time !== undefined && Math.abs(player.time() - status.time) > CONTROL_SEEK_S) player.seek(status.time);
  if (status.status === 'playing') player.play();
  else player.pause();
  set({ status: status.status });
  setTimeout(report, AFTER_CONTROL_MS);
}

/** The rooms have changed; the followed one may be gone, or show another video. */
function lookAtHost(): void {
  const { mode, host, videoId } = state();
  if (mode !== 'follow' || !host) return;
  const now = useRooms.getState().rooms.find((room) => isSame(room, host));
  if (!now) return set({ mode: null, videoId: null, host: null });
  if (now === host) return;
  set({ host: now });
  const next = videoIdOf(now.videoUrl);
  if (next && next !== videoId) show({ videoId: next });
  else applyHost(now, false);
}

function watchForSeeks(): void {
  if (!player?.isReady || !state().mode) return;
  const now = { time: player.time(), at: performance.now() };
  const passed = sample && player.status === 'playing' ? (now.at - sample.at) / 1000 : 0;
  const isSeek = sample && !isQuiet() && Math.abs(now.time - sample.time - passed) > OWN_SEEK_S;
  sample = now;
  if (isSeek) onOwnChange(true);
}

/** For as long as the frame shows the video. */
export function attachPlayer(frame: HTMLIFrameElement): () => void {
  const patience = setTimeout(() => set({ isPlayerSilent: true }), PLAYER_PATIENCE_MS);
  const stopWaiting = () => {
    clearTimeout(patience);
    set({ isPlayerSilent: false });
  };
  const own = new Player(frame, {
    onReady: () => {
      stopWaiting();
      beQuiet(QUIET_AT_START_MS);
      const { host } = state();
      if (host) applyHost(host, true);
    },
    onStatus: (status) => {
      set({ status });
      onOwnChange(false);
      // The others hear of it with the next report; the own list shows it now.
      const message = state().mode === 'follow' && !hasLeftTab() && ownReport();
      if (message) note(message);
    },
  });
  player = own;
  sample = undefined;
  return () => {
    stopWaiting();
    own.close();
    if (player === own) player = undefined;
  };
}

function endWithTab(): void {
  if (state().mode && hasLeftTab()) stopWatching();
}

/** While the window is open. */
export function runSession(): () => void {
  endWithTab();
  const timers = [setInterval(report, REPORT_MS), setInterval(watchForSeeks, SAMPLE_MS)];
  const ends = [
    useMainStore.subscribe(endWithTab),
    useRooms.subscribe(lookAtHost),
    orvaneOn('media:on-watch-together', (notice) => isOfActiveConnection(notice) && obeyGuest(notice)),
  ];
  return () => {
    timers.forEach(clearInterval);
    ends.forEach((end) => end());
    stopWatching();
  };
}
