// Broadcasting the own screen and camera: starting, changing the source, and ending.
import { orvaneInvoke, orvaneOn } from '../../bridge';
import { errorText, isRtcNotOwnerError } from '../../bridge/errors';
import { t } from '../../i18n';
import type { Visit } from '../../contract';
import { orderedSender } from '../../lib/ordered-sender';
import { channelNameIn } from '../../services/tree/nodes';
import { mainStore, useMainStore } from '../../store';
import { here, isSameVisit, isShown } from '../../store/access';
import { rtc } from '../rtc-client';
import { SLOTS, type VideoSlot } from '../slots';
import { announce, announceSound, applyLimit, audiences, balance, other, shares } from './announcing';
import { cameraErrorText } from './cameras';
import { type Choice, openScreen, type ScreenChoice, type Share } from './capturing';
import { videoPreferences } from './preferences';
import { CAMERA_BESIDE_SCREEN_BPS, limitOf } from './quality';
import {
  type Audience,
  audienceHere,
  closePicker,
  complain,
  fetchRights,
  forgive,
  isShared,
  isWith,
  setStatus,
  tabOf,
  useSharing,
} from './state';

const SECOND_FAILURE_MS = 60_000;

/** One at a time in each slot, and beside them a change of the shared screen's source. */
const operations: Partial<Record<VideoSlot | 'change', AbortController>> = {};
let failedAt = -Infinity;

/** Ends what is under way there. Whoever waits gives up once the result is aborted. */
function begin(what: VideoSlot | 'change'): AbortSignal {
  operations[what]?.abort();
  return (operations[what] = new AbortController()).signal;
}

function show(): void {
  const captures = Object.fromEntries(SLOTS.flatMap((slot) => (shares[slot] ? [[slot, shares[slot].capture]] : [])));
  useSharing.setState({ captures });
}

export function dismissMessage(): void {
  complain('');
  for (const slot of SLOTS) if (useSharing.getState().status[slot] === 'error') setStatus(slot, 'idle');
}

async function fetchLimit(at: Visit): Promise<number> {
  return limitOf((await fetchRights(at))?.maxKbps);
}

/** A capture that ends by itself, such as a camera that is pulled out, ends its broadcast. */
function endWith(slot: VideoSlot, { capture }: Share): void {
  capture.onGone = () => {
    void stop(slot);
    complain(t(`screenShare.error.${slot}Ended`));
  };
}

// ── The sound of the shared screen ──

/** The next negotiation takes it along, or ends it. Without it the share goes on, and the user is told. */
async function prepareSound(wanted: boolean): Promise<void> {
  const hasSound = wanted && (await rtc.sendProgramSound().catch(() => false));
  if (!hasSound) rtc.stopProgramSound();
  useSharing.setState({ hasSound });
  if (wanted && !hasSound) complain(t('screenShare.error.audioUnavailable'), 'screen');
}

/** After a negotiation: the server may not take it. If it does, nothing says the opposite any more. */
function checkSound(): void {
  const { hasSound, message } = useSharing.getState();
  if (!hasSound) return;
  const complaint = t('screenShare.error.audioUnavailable');
  if (rtc.programSoundSsrc()) return message === complaint ? complain('') : undefined;
  void prepareSound(false);
  complain(complaint, 'screen');
}

const changeSound = orderedSender(async (wanted: boolean) => {
  const share = shares.screen;
  if (!share || useSharing.getState().hasSound === wanted) return;
  await prepareSound(wanted);
  if (shares.screen !== share) return;
  await rtc.negotiate();
  if (shares.screen !== share) return;
  checkSound();
  await announceSound();
});

/** On and off while the screen is shared. */
export function shareSound(wanted: boolean): Promise<void> {
  videoPreferences.storeWithSound(wanted);
  return changeSound(wanted).catch((error) => complain(errorText(error) || t('screenShare.error.audioUnavailable')));
}

// ── Starting, changing and stopping ──

/** Sends what these slots have captured, and tells the server, unless something newer has begun there. */
async function publish(
  publishing: { slot: VideoSlot; signal: AbortSignal }[],
  withSound: boolean,
  limit: number | Promise<number>,
): Promise<void> {
  for (const { slot, signal } of publishing) {
    if (signal.aborted) continue;
    const share = shares[slot]!;
    share.requestedBps = share.grantedBps = 0;
    await rtc.setVideo(slot, share.capture.name);
    applyLimit(slot, slot === 'camera' && shares.screen ? CAMERA_BESIDE_SCREEN_BPS : share.targetBps);
  }
  if (shares.screen && publishing.some(({ slot }) => slot === 'screen')) await prepareSound(withSound);
  if (publishing.every(({ signal }) => signal.aborted)) publishing[0].signal.throwIfAborted();
  await rtc.negotiate();
  checkSound();
  for (const { slot, signal } of publishing) {
    if (!signal.aborted) await announce(slot, await limit);
    if (!signal.aborted) setStatus(slot, 'sharing');
  }
  show();
}

export async function start(choice: Choice): Promise<void> {
  const { slot } = choice;
  const sharing = useSharing.getState();
  const audience = sharing.picker ?? audienceHere();
  const owner = audience.at;
  closePicker();
  forgive(slot);
  if (!owner.connectionId) {
    setStatus(slot, 'error');
    return complain(t('screenShare.error.cameraFailed'));
  }
  const watchesElsewhere = () => rtc.at && !isSameVisit(rtc.at, owner) && rtc.remoteWatchCount > 0;
  if (watchesElsewhere()) return complain(t('screenShare.error.watchingElsewhere'));
  const isElsewhere = sharing.owner !== null && !isSameVisit(sharing.owner, owner);
  if (choice.slot === 'screen' && shares.screen && isShared('screen') && !isElsewhere) {
    await changeScreen(choice, audience);
    return shareSound(choice.withSound);
  }
  let share = choice.slot === 'camera' ? choice.share : undefined;
  if (share) share.isChosen = true;
  if (shares[slot]) await stop(slot);

  const signal = begin(slot);
  if (share) endWith(slot, share);
  audiences[slot] = audience;
  useSharing.setState((now) => ({ owner: now.owner ?? owner }));
  setStatus(slot, 'starting');
  try {
    const limit = await fetchLimit(owner);
    signal.throwIfAborted(); // nothing is captured for a broadcast that has ended
    if (choice.slot === 'screen') endWith(slot, (share = await openScreen(choice, limit, owner, signal)));
    signal.throwIfAborted();
    if (isElsewhere) {
      if (tabOf(owner)?.state !== 'connected') throw new Error(t('screenShare.noConnection'));
      if (watchesElsewhere()) throw new Error(t('screenShare.error.watchingElsewhere'));
      // Not sooner: nothing might have been chosen.
      void stop(other(slot));
      rtc.releaseIfIdle();
    }
    useSharing.setState({ owner });
    rtc.at = owner;
    shares[slot] = share!;
    rtc.localTrackCount++;
    await publish([{ slot, signal }], choice.slot === 'screen' && choice.withSound, limit);
  } catch (error) {
    if (shares[slot] !== share) share?.capture.end(); // else it goes with the broadcast, or is being published again
    if (!signal.aborted) {
      const wasCancelled = slot === 'screen' && (error as Partial<Error>).name === 'AbortError';
      if (share) void tellStopped(slot, owner); // its answer may only have been late
      drop(slot);
      setStatus(slot, wasCancelled ? 'idle' : 'error');
      if (!wasCancelled) complain(failureText(slot, error));
    }
    settle();
  }
}

function failureText(slot: VideoSlot, error: unknown): string {
  if (isRtcNotOwnerError(error)) return t('screenShare.error.rtcNotOwner');
  if (slot === 'camera') return cameraErrorText(error);
  // The capture's own words are for the log.
  const isFromCapture = (error as Partial<Error>).name === 'NotReadableError';
  return (!isFromCapture && errorText(error)) || t('screenShare.error.noScreenSource');
}

/** Another source in place of the shared one; who watches goes on watching. */
async function changeScreen(choice: ScreenChoice, audience: Audience): Promise<void> {
  const old = shares.screen!;
  const owner = useSharing.getState().owner!;
  const signal = begin('change');
  audiences.screen = audience;
  useSharing.setState({ isSwitching: true });
  let next: Share | undefined;
  try {
    const limit = await fetchLimit(owner);
    next = await openScreen(choice, limit, owner, signal);
    signal.throwIfAborted();
    await rtc.setVideo('screen', next.capture.name);
    signal.throwIfAborted();
    delete audiences.screen;
    shares.screen = { ...next, requestedBps: old.requestedBps, grantedBps: old.grantedBps };
    endWith('screen', shares.screen);
    old.capture.end();
    show();
    await balance(limit);
  } catch (error) {
    if (next && shares.screen?.capture !== next.capture) {
      next.capture.end();
      putBack();
    }
    if ((error as Partial<Error>).name !== 'AbortError') complain(failureText('screen', error));
  } finally {
    if (audiences.screen === audience) delete audiences.screen;
    useSharing.setState({ isSwitching: false });
  }
}

/** After a change of the source that failed: the others see what the user sees as shared. */
function putBack(): void {
  const shared = shares.screen?.capture.name;
  if (shared) rtc.setVideo('screen', shared).catch((error) => console.warn('[screen-share]', error));
  else rtc.clearVideo('screen');
}

const tellStopped = (slot: VideoSlot, at: Visit) =>
  orvaneInvoke('media:stop-stream', { mode: slot, ...at }).catch(() => {});

/** Takes the broadcast out, here only. */
function drop(slot: VideoSlot): void {
  const share = shares[slot];
  delete audiences[slot];
  if (slot === 'screen') operations.change?.abort();
  if (!share) return;
  delete shares[slot];
  share.capture.end();
  if (useSharing.getState().about === slot) forgive(slot);
  rtc.clearVideo(slot);
  if (slot === 'screen') void prepareSound(false);
  rtc.localTrackCount = Math.max(0, rtc.localTrackCount - 1);
  show();
}

function settle(): void {
  const { status } = useSharing.getState();
  if (SLOTS.some((slot) => shares[slot] || status[slot] === 'starting')) return;
  useSharing.setState({ owner: null });
  rtc.releaseIfIdle();
}

export async function stop(slot: VideoSlot): Promise<void> {
  const at = useSharing.getState().owner ?? here();
  const share = shares[slot];
  if (!share && useSharing.getState().status[slot] !== 'starting') return;
  begin(slot);
  drop(slot);
  setStatus(slot, 'idle');
  // Before the session ends, which the server would take for a failure.
  const stopped = share && tellStopped(slot, at);
  settle();
  if (!share) return;
  const rest = other(slot);
  if (shares[rest]) await balance(await fetchLimit(at));
  await stopped;
}

export function stopAll(): void {
  for (const slot of SLOTS) void stop(slot);
}

// ── What happens to broadcasts ──

/** One failure is mended by starting anew; a second one soon after ends it. */
async function publishAgain(): Promise<void> {
  const owner = useSharing.getState().owner;
  const shared = SLOTS.filter((slot) => shares[slot]);
  if (!owner || shared.length === 0) return;
  const publishing = shared.map((slot) => ({ slot, signal: begin(slot) }));
  const again = performance.now() - failedAt < SECOND_FAILURE_MS;
  failedAt = performance.now();
  console.warn(`[screen-share] RTC transport failed${again ? ' again' : ''} — ${shared.join('+')}`);
  try {
    if (again) throw new Error('again');
    rtc.at = owner;
    rtc.localTrackCount = shared.length;
    await publish(publishing, useSharing.getState().hasSound, fetchLimit(owner));
  } catch (error) {
    if (publishing.every(({ signal }) => signal.aborted)) return;
    console.warn('[screen-share] re-publish after transport failure failed', error);
    stopAll();
    complain(t('screenShare.error.transportFailed'));
  }
}

function watchOwner(): void {
  const { owner } = useSharing.getState();
  if (!owner) return;
  const state = tabOf(owner)?.state ?? 'removed';
  if (state === 'connected') return;
  console.info(`[screen-share] owner connection ${state} — dropping broadcasts`);
  const mode = SLOTS.flatMap((slot) => (shares[slot] ? [t(`screenShare.${slot}Label`)] : [])).join(' + ');
  for (const slot of SLOTS) {
    begin(slot);
    drop(slot);
    setStatus(slot, 'idle');
  }
  useSharing.setState({ owner: null });
  rtc.forceReset(); // without a word: the server has forgotten the broadcasts
  // Whoever leaves a server knows it.
  if (mode && state !== 'removed') complain(t('screenShare.ended.connection', { mode }));
}

/** What was chosen for those in one channel isn't for others, to whom an administrator moves the user meanwhile. */
function watchAudiences(): void {
  const { picker } = useSharing.getState();
  const missed = SLOTS.filter((slot) => audiences[slot] && !isWith(audiences[slot]));
  if (missed.length === 0 && (!picker || isWith(picker))) return;
  closePicker();
  for (const slot of missed) {
    if (isShared(slot)) operations.change?.abort();
    else void stop(slot);
  }
  // What was already shared has come along.
  const { owner } = useSharing.getState();
  const isHere = owner && isShown(owner) && SLOTS.some(isShared);
  const channel = isHere && channelNameIn(mainStore().tree, tabOf(owner)?.channel ?? 0);
  const more = channel ? ` ${t('log.sharesHere', { channel })}` : '';
  complain(t('screenShare.ended.moved') + more, undefined, more !== '');
}

/** Until the result is called, which ends all broadcasts. */
export function followSharing(): () => void {
  const ends = [
    rtc.onTransportFailure((id) => {
      const { owner } = useSharing.getState();
      if (!id || id === owner?.connectionId) void publishAgain();
    }),
    rtc.onProgramSoundLost(() => {
      if (!useSharing.getState().hasSound) return;
      complain(t('screenShare.error.audioUnavailable'), 'screen');
      changeSound(false).catch((error) => console.warn('[screen-share]', error));
    }),
    orvaneOn('media:on-local-broadcast-ended', ({ connectionId, mode, reason }) => {
      const slot = mode as VideoSlot;
      if (connectionId !== useSharing.getState().owner?.connectionId || !isShared(slot)) return;
      console.warn(`[screen-share] ${slot} broadcast ended server-side (${reason})`);
      void stop(slot);
      if (reason !== 'stopped') complain(t(`screenShare.ended.${reason}`, { mode: t(`screenShare.${slot}Label`) }));
    }),
    useMainStore.subscribe((now, before) => {
      if (now.connections === before.connections) return;
      watchOwner();
      watchAudiences();
    }),
  ];
  return () => {
    ends.forEach((end) => end());
    stopAll();
  };
}
