// Hosting a video for others, or following somebody who does. Three things are known apart: where the film should be,
// what the own player does, and what the user's own hand has done. Only the last moves the film for others: a player also
// begins by itself, loads, and answers late.
import { create } from 'zustand';
import { orvaneInvoke, orvaneOn } from '../../bridge';
import { errorText } from '../../bridge/errors';
import type { Visit, WatchTogetherMessage, WatchTogetherNotify } from '../../contract';
import { t } from '../../i18n';
import { readText, writeSetting } from '../../lib/settings';
import { mainStore, useMainStore } from '../../store';
import { here, isSameVisit, visitOf } from '../../store/access';
import { videoIdOf, watchUrl } from './links';
import { type Move, Player, type Status } from './player';
import { isJoinable, isSame, type Person, type Place, type Room, roomsAt, takeReport, timeOf, useRooms } from './rooms';

const REPORT_MS = 5000;
const LOOK_MS = 500;
const DRIFT_S = 3;
const SMALL_DRIFT_S = 0.5;
const CORRECTION_PAUSE_MS = 8000;
const LONGEST_JUMP_S = 10;
const CONTROL_SEEK_S = 1;
const AFTER_CONTROL_MS = 250;
/** Until the player, or the host, has done what was asked. */
const WISH_MS = 4000;
/** A picture that stands for longer has stopped, also for the others. */
const STALL_MS = 1000;
const PLAYER_PATIENCE_MS = 10_000;
/** A host whose line is cut may come back. */
const HOST_PATIENCE_MS = 60_000;
const HOST_SILENCE_MS = 12_000;
const GUEST_CONTROL_KEY = 'orvane.settings.watchTogether.guestControl';

type Identity = Pick<Person, 'clientId' | 'uniqueId' | 'name'>;

interface SessionState {
  /** Null while nothing is on. */
  videoId: string | null;
  /** The server on which it began. The user may look at others meanwhile. */
  at: Visit | null;
  /** On which the window was opened. */
  home: Visit | null;
  /** As whom the others there know the user, once the first report has reached them. */
  own: Identity | null;
  /** The followed host, as last reported; null for whoever is the host. */
  host: Room | null;
  status: Status;
  guestControl: boolean;
  error: string;
  /** Who or what has ended the last one, when it wasn't the user. */
  ending: string;
  /** The player has not answered for a while. */
  isPlayerSilent: boolean;
  isHostSilent: boolean;
  isConnectionLost: boolean;
}

const NOTHING_ON = {
  videoId: null,
  at: null,
  own: null,
  host: null,
  status: 'paused' as const,
  isHostSilent: false,
  isConnectionLost: false,
};

export const useSession = create<SessionState>(() => ({
  ...NOTHING_ON,
  home: null,
  guestControl: readText(GUEST_CONTROL_KEY) !== 'false',
  error: '',
  ending: '',
  isPlayerSilent: false,
}));

const state = useSession.getState;
const set = useSession.setState;

let player: Player | undefined;
/** What the user, or a guest of theirs, has just asked for: it holds until it has come true. */
let wish: (Place & { until: number }) | undefined;
let soughtAt = -Infinity;
/** How long the own player loads after a jump: the film of others goes on meanwhile, so it aims that far ahead. */
let jumpTakes = 0;
let isJumping = false;
/** Since then the host can be heard. */
let isInReachSince = 0;

// ── What the others are told ──

/** Into the own list, as if it had come from the server. */
function note(at: Visit, own: Identity, message: WatchTogetherMessage, timestamp = Date.now()): void {
  takeReport(at, { message, timestamp, clientId: own.clientId, clientUniqueId: own.uniqueId, clientName: own.name });
}

function send(message: WatchTogetherMessage): void {
  const { at } = state();
  if (!at || state().isConnectionLost) return;
  const timestamp = Date.now();
  // Nobody waits for a goodbye that can't be said any more.
  const isCurrent = () => state().at === at;
  orvaneInvoke('media:watch-together-send', { ...message, ...at }).then(
    ({ clientId, clientUniqueId: uniqueId, clientName: name }) => {
      const own = { clientId, uniqueId, name };
      note(at, own, message, timestamp);
      if (isCurrent()) set({ error: '', own });
    },
    (error) => isCurrent() && set({ error: errorText(error) }),
  );
}

const wished = () => (wish && performance.now() < wish.until ? wish : undefined);

/** Where the own film is for others. Until the player is ready, it will begin where the host is. */
function place(): { status: Status; time: number } {
  const { host } = state();
  const meant = wished() ?? (player?.isReady ? null : host);
  if (meant) return { status: meant.status, time: timeOf(meant, Date.now()) };
  if (!player) return { status: 'paused', time: 0 };
  return { status: player.loadsFor() > STALL_MS ? 'paused' : player.status, time: Math.max(0, player.time()) };
}

function ownReport(): WatchTogetherMessage | undefined {
  const { videoId, host, guestControl } = state();
  if (!videoId) return undefined;
  const common = { videoUrl: watchUrl(videoId), status: place() };
  const following = host
    ? { followingId: host.clientId, followingUniqueId: host.uniqueId }
    : { followingId: 0, followingUniqueId: '', guestControl };
  return { type: 'update-status', payload: { ...common, ...following } };
}

export function report(): void {
  const message = ownReport();
  if (message) send(message);
}

// ── The own player ──

function ask(status: Status, time: number): void {
  wish = { status, time, updated: Date.now(), until: performance.now() + WISH_MS };
}

/**
 * Brings the player to where the film should be. Small drifts are left alone, for each jump stutters; so is a player that
 * loads, unless there is news.
 */
function steer(isNews = false): void {
  const film = wished() ?? state().host;
  if (!film || !player?.isReady || (player.loadsFor() > 0 && !isNews)) return;
  const target = timeOf(film, Date.now());
  const now = performance.now();
  const drift = Math.abs(player.time() - target);
  const isPlaying = film.status === 'playing';
  if (player.hasEnded() && isPlaying && target > player.time() - DRIFT_S) return; // it would begin anew
  const isDue = drift > (isPlaying ? DRIFT_S : SMALL_DRIFT_S) && now - soughtAt > CORRECTION_PAUSE_MS;
  if (isDue || (isNews && drift > SMALL_DRIFT_S)) {
    player.seek(target + (isPlaying && state().host ? jumpTakes : 0));
    soughtAt = now;
    isJumping = isPlaying;
  }
  player.become(film.status);
}

/** Shows what the player does. Those who follow hear of it at once, others with the next report. */
function look(): void {
  const { videoId, host, at, own } = state();
  const { status } = place();
  if (!videoId || status === state().status) return;
  set({ status });
  const message = ownReport();
  if (!host) report();
  else if (at && own && message) note(at, own, message);
}

function onMove({ byHand, isJump, isFirst }: Move): void {
  const { videoId, host } = state();
  if (!player || !videoId) return;
  if (byHand && !host) wish = undefined;
  if (isJumping && !isJump && player.status === 'playing') {
    isJumping = false;
    jumpTakes = Math.min((performance.now() - soughtAt) / 1000, LONGEST_JUMP_S);
  }
  const isOwn = byHand && host !== null && (isJump || player.status !== (wished() ?? host).status);
  if (isOwn && host.guestControl) {
    ask(player.status, player.time());
    const status = { status: player.status, time: player.time() };
    const payload = { followingId: host.clientId, followingUniqueId: host.uniqueId, status };
    send({ type: 'control', payload });
  } else {
    if (isFirst) soughtAt = -Infinity;
    steer(isOwn);
  }
  if (isJump && !host && !wished()) report();
  look();
}

function obeyGuest({ message, connectionId, clientId, clientUniqueId: uniqueId }: Notice): void {
  const { host, at, own, guestControl } = state();
  const { followingId, followingUniqueId, status } = message.payload;
  if (message.type !== 'control' || !status || host || !guestControl || !player) return;
  if (!at || !own || connectionId !== at.connectionId) return;
  const isMeant = followingId === own.clientId && followingUniqueId === own.uniqueId;
  const room = roomsAt(at).find((known) => isSame(known, own));
  if (!isMeant || !room?.followers.some((guest) => isSame(guest, { clientId, uniqueId }))) return;
  const { time = player.time() } = status;
  const isElsewhere = Math.abs(player.time() - time) > CONTROL_SEEK_S;
  ask(status.status, isElsewhere ? time : player.time());
  steer(true);
  set({ status: status.status });
  setTimeout(report, AFTER_CONTROL_MS);
}

/** For as long as the frame shows the video. */
export function attachPlayer(frame: HTMLIFrameElement): () => void {
  const patience = setTimeout(() => set({ isPlayerSilent: true }), PLAYER_PATIENCE_MS);
  const stopWaiting = () => {
    clearTimeout(patience);
    set({ isPlayerSilent: false });
  };
  const followSpeakers = () => own.isReady && own.silence(mainStore().voiceState.deafened);
  const own = new Player(frame, {
    onReady: () => {
      stopWaiting();
      followSpeakers();
      steer(true);
    },
    onMove,
  });
  const stop = useMainStore.subscribe(followSpeakers);
  player = own;
  jumpTakes = 0;
  return () => {
    stop();
    stopWaiting();
    own.close();
    if (player === own) player = undefined;
  };
}

// ── Beginning and ending ──

/** The frame of another video gets a player of its own. */
function show(next: Partial<SessionState>): void {
  if (next.videoId !== state().videoId) player = undefined;
  wish = undefined;
  set(next);
}

/** The next film is for those who watched the last one, or beside whom the window was opened. */
export function audience(): Visit {
  const { at, home } = state();
  const isThere = home && mainStore().connections.some(({ id }) => isSameVisit(visitOf(id), home));
  return at ?? (isThere ? home : here());
}

export function hostVideo(videoId: string): void {
  const at = audience();
  show({ host: null, status: 'paused', videoId, at, error: '', ending: '', isHostSilent: false });
  report();
}

export function follow(host: Room, at: Visit = here()): void {
  const videoId = videoIdOf(host.videoUrl);
  const { at: before, own } = state();
  const isElsewhere = before !== null && !isSameVisit(before, at);
  if (!videoId || (own && !isElsewhere && isSame(host, own))) return;
  if (isElsewhere) stopWatching();
  show({ host, status: host.status, videoId, at, error: '', ending: '', isHostSilent: false });
  report();
  steer(true);
}

export function stopWatching(): void {
  if (state().videoId) send({ type: 'player-closed', payload: {} });
  end('');
}

function end(ending: string): void {
  wish = undefined;
  set({ ...NOTHING_ON, ending });
}

export function setGuestControl(guestControl: boolean): void {
  writeSetting(GUEST_CONTROL_KEY, guestControl);
  set({ guestControl });
  report();
}

// ── Host and server ──

type Notice = WatchTogetherNotify & { connectionId?: string };

/** The host has ended the film, or follows somebody now. Whoever is silent may only have lost the connection. */
function hearGoodbye({ message, connectionId, clientId, clientUniqueId: uniqueId }: Notice): void {
  const { host, at } = state();
  if (!host || connectionId !== at?.connectionId || !isSame(host, { clientId, uniqueId })) return;
  const isOver = message.type === 'player-closed' || (message.type === 'update-status' && message.payload.followingId);
  if (isOver) end(t('watchTogether.endedBy', { name: host.name }));
}

/** The rooms have changed; the followed one may have moved on, or show another video. */
function lookAtHost(): void {
  const { host, videoId, at } = state();
  if (!host || !at) return;
  const rooms = roomsAt(at).filter(isJoinable);
  // Whoever comes back after a lost connection has another number.
  const now = rooms.find((room) => isSame(room, host)) ?? rooms.find(({ uniqueId }) => uniqueId === host.uniqueId);
  if (!now || now === host) return;
  set({ host: now, isHostSilent: false });
  const isNews = now.status !== host.status || Math.abs(now.time - timeOf(host, now.updated)) > DRIFT_S;
  if (isNews) wish = undefined; // it is the answer, or newer
  const next = videoIdOf(now.videoUrl);
  if (next && next !== videoId) show({ videoId: next });
  else steer(isNews);
}

function watchHost(): void {
  const { host, at, isConnectionLost } = state();
  if (!host || !at) return;
  const now = Date.now();
  if (isConnectionLost) isInReachSince = now;
  const silence = now - Math.max(host.updated, isInReachSince);
  if (silence > HOST_PATIENCE_MS) return end(t('watchTogether.endedInSilence', { name: host.name }));
  if (silence > HOST_SILENCE_MS !== state().isHostSilent) set({ isHostSilent: silence > HOST_SILENCE_MS });
}

/** The film outlives a short loss of its connection, but not the visit. */
function watchServer(): void {
  const { at, isConnectionLost } = state();
  if (!at) return;
  const tab = mainStore().connections.find(({ id }) => id === at.connectionId);
  const isLeft = !tab || !isSameVisit(visitOf(tab.id), at) || tab.state === 'disconnected' || tab.state === 'error';
  if (isLeft) return end(t('watchTogether.endedWithConnection'));
  const isLost = tab.state !== 'connected';
  if (isLost === isConnectionLost) return;
  set({ isConnectionLost: isLost, error: '' });
  if (!isLost) report();
}

/** While the window is open. */
export function runSession(): () => void {
  watchServer();
  const lookAround = () => {
    watchHost();
    steer();
    look();
  };
  const timers = [setInterval(report, REPORT_MS), setInterval(lookAround, LOOK_MS)];
  const ends = [
    useMainStore.subscribe((now, before) => now.connections !== before.connections && watchServer()),
    useRooms.subscribe(lookAtHost),
    orvaneOn('media:on-watch-together', (notice) => {
      hearGoodbye(notice);
      obeyGuest(notice);
    }),
  ];
  return () => {
    timers.forEach(clearInterval);
    ends.forEach((stop) => stop());
    stopWatching();
  };
}
