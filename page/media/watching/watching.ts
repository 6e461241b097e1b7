// Watching the broadcasts of others.
import { create } from 'zustand';
import { orvaneInvoke } from '../../bridge';
import { errorText, isRtcNotOwnerError, isVideoBroadcastGoneError } from '../../bridge/errors';
import type { ChannelVideoBroadcast, Visit } from '../../contract';
import { t } from '../../i18n';
import { deferred } from '../../lib/deferred';
import { useMainStore } from '../../store';
import { here, isShown } from '../../store/access';
import { useMediaPanel } from '../../store/media-panel';
import { type Broadcaster, keyOf, ownClientId, useBroadcasts } from './broadcasts';
import { MORE_VIDEO_SECTIONS, type Pictures, rtc } from '../rtc-client';
import { useSharing } from '../sharing/state';

interface Watched extends Pictures {
  broadcast: ChannelVideoBroadcast;
}

interface WatchingState {
  watched: Record<string, Watched>;
  /** The server that the watched broadcasts are on. */
  at: Visit | null;
  error: string;
  /** By client: whether the sound of a shared screen is off. */
  muted: Record<number, boolean>;
  /** By person, see `personKey`: how loud it is, 0 to 1. */
  volumes: Record<string, number>;
}

const STREAM_WAIT_MS = 15_000;
const GONE_MS = 1200;
const SECOND_FAILURE_MS = 30_000;
/** Before the next camera. */
const AFTER_FAILURE_MS = 1000;
/** So soon a screen is shown anew whose line was mended. */
const MENDED_WITHIN_MS = 15_000;

export const useWatching = create<WatchingState>(() => ({
  watched: {},
  at: null,
  error: '',
  muted: {},
  volumes: {},
}));

const state = useWatching.getState;
const set = useWatching.setState;
const isWatched = (key: string) => key in state().watched;
const ref = ({ broadcastId, type }: ChannelVideoBroadcast) => ({ broadcastId, type, ...state().at });

/** How often each camera was watched by itself. Each has a second chance, unless the user has stopped it. */
const attempts = new Map<string, number>();
/** When a watched screen has ended, by client, and not by the viewer's wish. */
const endedScreens = new Map<number, number>();
let failedAt = -Infinity;

function setWatched(watched: WatchingState['watched']): void {
  set({ watched });
  rtc.remoteWatchCount = Object.keys(watched).length;
}

function put(key: string, entry: Watched | null): void {
  const { [key]: _, ...others } = state().watched;
  setWatched(entry ? { ...state().watched, [key]: entry } : others);
}

/** Until its pictures come, or it is left. */
function pictureOf(key: string, entry: Watched): Promise<void> {
  const { promise, resolve, reject } = deferred();
  const look = () => {
    const now = state().watched[key];
    if (now?.broadcast !== entry.broadcast || now.stream || now.tooLarge) resolve();
  };
  const unsubscribe = useWatching.subscribe(look);
  const timer = setTimeout(() => reject(new Error(t('channelVideo.noStream'))), STREAM_WAIT_MS);
  look();
  return promise.finally(() => {
    clearTimeout(timer);
    unsubscribe();
  });
}

async function join(key: string, entry: Watched): Promise<void> {
  const isCurrent = () => state().watched[key]?.broadcast === entry.broadcast;
  let isJoined = false;
  rtc.at = state().at;
  try {
    await rtc.prepareForWatch();
    if (!isCurrent()) return;
    isJoined = true;
    await orvaneInvoke('media:join-broadcast', ref(entry.broadcast));
    // A server may have sent it before it was asked.
    const known = rtc.videoOf(entry.broadcast.clientId, entry.broadcast.type);
    if (known && isCurrent()) put(key, { broadcast: entry.broadcast, ...known });
    await pictureOf(key, entry);
  } catch (error) {
    if (!isCurrent()) return;
    forget(key, isJoined);
    throw error;
  }
}

export async function watch(broadcast: ChannelVideoBroadcast): Promise<void> {
  const key = keyOf(broadcast);
  const at = here();
  if (isWatched(key) || !at.connectionId) return;
  const { owner } = useSharing.getState();
  if (owner && !isShown(owner)) throw new Error(t('channelVideo.stopOtherBroadcast'));
  const entry = { broadcast: { ...broadcast }, stream: null };
  set({ at });
  put(key, entry);
  await join(key, entry);
}

function forget(key: string, tellServer: boolean): void {
  const entry = state().watched[key];
  if (!entry) return;
  const broadcast = ref(entry.broadcast);
  put(key, null);
  // The client's number passes to somebody else, who must not be silent from the start.
  if (entry.broadcast.type === 1) set({ muted: { ...state().muted, [entry.broadcast.clientId]: false } });
  // Before the session ends.
  if (tellServer) orvaneInvoke('media:leave-broadcast', broadcast).catch(() => {});
  rtc.releaseIfIdle();
  if (Object.keys(state().watched).length === 0) set({ at: null });
}

export const leave = (key: string) => forget(key, true);

function leaveAll(): void {
  Object.keys(state().watched).forEach(leave);
}

export function explain(error: unknown): void {
  const text = isRtcNotOwnerError(error)
    ? t('channelVideo.rtcNotOwner')
    : isVideoBroadcastGoneError(error)
      ? t('channelVideo.broadcastGone')
      : errorText(error);
  const isFull = rtc.remoteWatchCount >= MORE_VIDEO_SECTIONS;
  set({ error: isFull ? `${text.replace(/\.?$/, '.')} ${t('channelVideo.full')}` : text });
}

export async function watchAllOf({ screen, camera }: Broadcaster): Promise<void> {
  set({ error: '' });
  try {
    for (const broadcast of [screen, camera]) if (broadcast) await watch(broadcast);
  } catch (error) {
    explain(error);
  }
}

export function leaveAllOf({ screen, camera }: Broadcaster): void {
  for (const broadcast of [screen, camera]) if (broadcast) leave(keyOf(broadcast));
}

function nextToWatch(): ChannelVideoBroadcast | undefined {
  const own = ownClientId();
  const { owner } = useSharing.getState();
  // The tree may come after the list, and one of them may be the user's own.
  if (!own || (owner && !isShown(owner))) return undefined;
  const hasPlace = useMediaPanel.getState().slot && rtc.remoteWatchCount < MORE_VIDEO_SECTIONS - 1;
  const isWanted = (it: ChannelVideoBroadcast) =>
    it.type === 0
      ? hasPlace && (attempts.get(keyOf(it)) ?? 0) < 2
      : performance.now() - (endedScreens.get(it.clientId) ?? -Infinity) < MENDED_WITHIN_MS;
  return useBroadcasts.getState().list.find((it) => it.clientId !== own && !isWatched(keyOf(it)) && isWanted(it));
}

/**
 * Cameras show by themselves in the side panel's dock, each once, and leave a place for a screen, which waits for its
 * viewer. One after the other: servers ban whoever asks for many at a time.
 */
function automaticWatcher() {
  let isBusy = false;
  let isOver = false;
  async function look(): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    for (let next; !isOver && (next = nextToWatch());) {
      const key = keyOf(next);
      const before = attempts.get(key) ?? 0;
      attempts.set(key, 2);
      endedScreens.delete(next.clientId);
      try {
        await watch(next);
      } catch (error) {
        console.warn(`[channel-video] auto-watch camera ${key} failed`, error);
        attempts.set(key, before + 1);
        await new Promise((done) => setTimeout(done, AFTER_FAILURE_MS));
      }
    }
    isBusy = false;
  }
  const end = () => {
    isOver = true;
    attempts.clear();
    endedScreens.clear();
  };
  return { look: () => void look(), end };
}

/** `onLeft` is called once they are. */
function leaveThoseGone(onLeft: () => void): () => void {
  const listed = new Set(useBroadcasts.getState().list.map(keyOf));
  const gone = Object.keys(state().watched).filter((key) => !listed.has(key));
  if (gone.length === 0) return () => {};
  const leaveGone = () => {
    for (const key of gone) {
      const { type, clientId } = state().watched[key]?.broadcast ?? {};
      leave(key);
      // It wasn't the user who stopped it, so it shows again should it come back.
      attempts.delete(key);
      if (type === 1) endedScreens.set(clientId!, performance.now());
    }
    onLeft();
  };
  const timer = setTimeout(leaveGone, GONE_MS);
  return () => clearTimeout(timer);
}

/** The session has gone, and with it every join. */
async function joinAgain(): Promise<void> {
  const entries = Object.entries(state().watched);
  if (entries.length === 0) return;
  const again = performance.now() - failedAt < SECOND_FAILURE_MS;
  failedAt = performance.now();
  if (again) {
    console.warn('[channel-video] transport failed again — stopped watching');
    return set({ watched: {}, at: null, muted: {}, error: t('channelVideo.noStream') });
  }
  const fresh = entries.map(([key, { broadcast }]) => [key, { broadcast: { ...broadcast }, stream: null }] as const);
  set({ watched: Object.fromEntries(fresh) });
  for (const [key, entry] of fresh) {
    await join(key, entry).catch((error) => {
      console.warn(`[channel-video] re-join ${key} failed`, error);
      explain(error);
    });
  }
}

/** Until the result is called, which leaves everything. */
export function followWatching(): () => void {
  const automatic = automaticWatcher();
  let cancel = leaveThoseGone(automatic.look);
  automatic.look();
  const ends = [
    rtc.onRemoteVideo(({ clientId, type, ...pictures }) => {
      for (const [key, { broadcast }] of Object.entries(state().watched)) {
        if (broadcast.clientId === clientId && broadcast.type === type) put(key, { broadcast, ...pictures });
      }
    }),
    rtc.onTransportFailure((id) => {
      if (!id || id === state().at?.connectionId) void joinAgain();
    }),
    useBroadcasts.subscribe(() => {
      cancel();
      cancel = leaveThoseGone(automatic.look);
      automatic.look();
    }),
    useMainStore.subscribe((now, before) => now.tree !== before.tree && before.tree.length === 0 && automatic.look()),
    useSharing.subscribe((now, before) => now.owner !== before.owner && automatic.look()),
    useMediaPanel.subscribe((now, before) => now.slot !== before.slot && automatic.look()),
  ];
  return () => {
    cancel();
    ends.forEach((end) => end());
    automatic.end();
    leaveAll();
    set({ error: '' });
  };
}
