// Broadcasting the own screen and camera: starting, changing the source, and ending.
import { orvaneInvoke, orvaneOn } from '../../bridge';
import { errorText, isRtcNotOwnerError } from '../../bridge/errors';
import { t } from '../../i18n';
import type { Visit } from '../../contract';
import { orderedSender } from '../../lib/ordered-sender';
import { mainStore, useMainStore } from '../../store';
import { here, isShown } from '../../store/access';
import { rtc } from '../rtc-client';
import { SLOTS, type VideoSlot } from '../slots';
import { announce, announceSound, applyLimit, balance, other, shares } from './announcing';
import { cameraErrorText } from './cameras';
import { type Choice, openCameraShare, openScreen, type Share } from './capturing';
import { videoPreferences } from './preferences';
import { CAMERA_BESIDE_SCREEN_BPS, limitOf, type Preset } from './quality';
import { fetchRights, isShared, setStatus, useSharing } from './state';

const SECOND_FAILURE_MS = 60_000;

/** Whoever waits compares them, and gives up when something newer has begun in that slot. */
const operations: Record<VideoSlot, number> = { screen: 0, camera: 0 };
let failedAt = -Infinity;

/** The result tells whether something newer has begun in the slot. */
function begin(slot: VideoSlot): () => boolean {
  const own = ++operations[slot];
  return () => own !== operations[slot];
}
class Stale extends Error {}

function show(): void {
  const streams = Object.fromEntries(SLOTS.flatMap((slot) => (shares[slot] ? [[slot, shares[slot].stream]] : [])));
  useSharing.setState({ streams });
}

const complain = (message: string) => useSharing.setState({ message });

export function dismissMessage(): void {
  complain('');
  for (const slot of SLOTS) if (useSharing.getState().status[slot] === 'error') setStatus(slot, 'idle');
}

async function fetchLimit(at: Visit): Promise<number> {
  return limitOf((await fetchRights(at))?.maxKbps);
}

/** The voice engine may have lost its microphone to the capture. */
function recoverMicrophone(): void {
  orvaneInvoke('voice:recover-capture-after-media').catch((error) =>
    console.warn('[screen-share] recover mic failed', error),
  );
}

/** A capture that ends by itself, such as a camera that is pulled out, ends its broadcast. */
function endWith(slot: VideoSlot, share: Share): void {
  const end = () => {
    if (shares[slot] !== share) return;
    void stop(slot);
    if (slot === 'camera') complain(t('screenShare.error.cameraEnded'));
  };
  for (const track of share.stream.getTracks()) track.addEventListener('ended', end);
}

// ── The sound of the shared screen ──

/** The next negotiation takes it along, or ends it. Without it the share goes on, and the user is told. */
async function prepareSound(wanted: boolean): Promise<void> {
  const hasSound = wanted && (await rtc.sendProgramSound().catch(() => false));
  if (!hasSound) rtc.stopProgramSound();
  useSharing.setState({ hasSound });
  if (wanted && !hasSound) complain(t('screenShare.error.audioUnavailable'));
}

/** After a negotiation: the server may not take it. If it does, nothing says the opposite any more. */
function checkSound(): void {
  const { hasSound, message } = useSharing.getState();
  if (!hasSound) return;
  const complaint = t('screenShare.error.audioUnavailable');
  if (rtc.programSoundSsrc()) return message === complaint ? complain('') : undefined;
  void prepareSound(false);
  complain(complaint);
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
  publishing: { slot: VideoSlot; stale(): boolean }[],
  withSound: boolean,
  limit: number | Promise<number>,
): Promise<void> {
  for (const { slot, stale } of publishing) {
    if (stale()) continue;
    const share = shares[slot]!;
    share.requestedBps = share.grantedBps = 0;
    await rtc.setVideoTrack(slot, share.stream.getVideoTracks()[0]);
    applyLimit(slot, slot === 'camera' && shares.screen ? CAMERA_BESIDE_SCREEN_BPS : share.targetBps);
  }
  if (shares.screen && publishing.some(({ slot }) => slot === 'screen')) await prepareSound(withSound);
  if (publishing.every(({ stale }) => stale())) throw new Stale();
  await rtc.negotiate();
  checkSound();
  for (const { slot, stale } of publishing) {
    if (!stale()) await announce(slot, await limit);
    if (!stale()) setStatus(slot, 'sharing');
  }
  show();
}

export async function start(choice: Choice): Promise<void> {
  const { slot } = choice;
  const owner = here();
  const sharing = useSharing.getState();
  useSharing.setState({ picker: null, message: '' });
  if (!owner.connectionId) {
    setStatus(slot, 'error');
    return complain(t('screenShare.error.cameraFailed'));
  }
  if (rtc.at && !isShown(rtc.at) && rtc.remoteWatchCount > 0) {
    return complain(t('screenShare.error.watchingElsewhere'));
  }
  if (sharing.owner && !isShown(sharing.owner)) stopAll();
  if (choice.slot === 'screen' && shares.screen && isShared('screen')) {
    await changeScreen(choice.preset);
    return shareSound(choice.withSound);
  }
  if (shares[slot]) await stop(slot);

  const stale = begin(slot);
  useSharing.setState({ owner });
  rtc.bind(owner);
  setStatus(slot, 'starting');
  let share: Share | undefined;
  try {
    const limit = await fetchLimit(owner);
    if (stale()) throw new Stale(); // nothing is captured for a broadcast that has ended
    share = choice.slot === 'screen' ? await openScreen(choice.preset, limit, owner) : await openCameraShare(choice);
    if (stale()) throw new Stale();
    shares[slot] = share;
    rtc.localTrackCount++;
    endWith(slot, share);
    await publish([{ slot, stale }], choice.slot === 'screen' && choice.withSound, limit);
  } catch (error) {
    if (!stale()) {
      const wasCancelled = slot === 'screen' && (error as Partial<Error>).name === 'AbortError';
      if (share) void tellStopped(slot, owner); // its answer may only have been late
      drop(slot);
      setStatus(slot, wasCancelled ? 'idle' : 'error');
      if (!wasCancelled) complain(failureText(slot, error));
    } else if (shares[slot] !== share) share?.end(); // else it is being published again
    settle();
  }
  if (slot === 'screen') recoverMicrophone();
}

function failureText(slot: VideoSlot, error: unknown): string {
  if (isRtcNotOwnerError(error)) return t('screenShare.error.rtcNotOwner');
  if (slot === 'camera') return cameraErrorText(error);
  // The capture's own words are for the log.
  const isFromCapture = (error as Partial<Error>).name === 'NotReadableError';
  return (!isFromCapture && errorText(error)) || t('screenShare.error.noScreenSource');
}

/** Another source in place of the shared one; who watches goes on watching. */
async function changeScreen(preset: Preset): Promise<void> {
  const old = shares.screen!;
  const owner = useSharing.getState().owner!;
  const check = () => {
    if (shares.screen !== old) throw new Stale();
  };
  useSharing.setState({ isSwitching: true });
  let next: Share | undefined;
  try {
    const limit = await fetchLimit(owner);
    next = await openScreen(preset, limit, owner);
    check();
    await rtc.setVideoTrack('screen', next.stream.getVideoTracks()[0]);
    check();
    shares.screen = { ...next, requestedBps: old.requestedBps, grantedBps: old.grantedBps };
    endWith('screen', shares.screen);
    old.end();
    show();
    await balance(limit);
  } catch (error) {
    if (next && shares.screen?.stream !== next.stream) {
      next.end();
      putBack();
    }
    const isQuiet = error instanceof Stale || (error as Partial<Error>).name === 'AbortError';
    if (!isQuiet) complain(failureText('screen', error));
  } finally {
    useSharing.setState({ isSwitching: false });
    recoverMicrophone();
  }
}

/** After a change of the source that failed: the others see what the user sees as shared. */
function putBack(): void {
  const track = shares.screen?.stream.getVideoTracks()[0];
  if (track) rtc.setVideoTrack('screen', track).catch((error) => console.warn('[screen-share]', error));
  else rtc.clearVideoTrack('screen');
}

const tellStopped = (slot: VideoSlot, at: Visit) =>
  orvaneInvoke('media:stop-stream', { mode: slot, ...at }).catch(() => {});

/** Takes the broadcast out, here only. */
function drop(slot: VideoSlot): void {
  const share = shares[slot];
  if (!share) return;
  delete shares[slot];
  share.end();
  rtc.clearVideoTrack(slot);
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
  if (slot === 'screen') recoverMicrophone();
  const rest = other(slot);
  if (shares[rest]) await balance(await fetchLimit(at));
  await stopped;
}

function stopAll(): void {
  for (const slot of SLOTS) void stop(slot);
}

// ── What happens to broadcasts ──

/** One failure is mended by starting anew; a second one soon after ends it. */
async function publishAgain(): Promise<void> {
  const owner = useSharing.getState().owner;
  const shared = SLOTS.filter((slot) => shares[slot]);
  if (!owner || shared.length === 0) return;
  const publishing = shared.map((slot) => ({ slot, stale: begin(slot) }));
  const again = performance.now() - failedAt < SECOND_FAILURE_MS;
  failedAt = performance.now();
  console.warn(`[screen-share] RTC transport failed${again ? ' again' : ''} — ${shared.join('+')}`);
  try {
    if (again) throw new Error('again');
    rtc.bind(owner);
    rtc.localTrackCount = shared.length;
    await publish(publishing, useSharing.getState().hasSound, fetchLimit(owner));
  } catch (error) {
    if (publishing.every(({ stale }) => stale())) return;
    console.warn('[screen-share] re-publish after transport failure failed', error);
    stopAll();
    complain(t('screenShare.error.transportFailed'));
  }
}

/** The connection is gone, and the server has forgotten the broadcasts. */
function dropWithoutWord(): void {
  for (const slot of SLOTS) {
    begin(slot);
    drop(slot);
    setStatus(slot, 'idle');
  }
  useSharing.setState({ owner: null });
  rtc.forceReset();
  recoverMicrophone();
}

function watchOwner(): void {
  const { owner } = useSharing.getState();
  if (!owner) return;
  const state =
    mainStore().connections.find(({ id, visit }) => id === owner.connectionId && visit === owner.visit)?.state ??
    'removed';
  if (state === 'connected') return;
  console.info(`[screen-share] owner connection ${state} — dropping broadcasts`);
  const mode = SLOTS.flatMap((slot) => (shares[slot] ? [t(`screenShare.${slot}Label`)] : [])).join(' + ');
  dropWithoutWord();
  // Whoever leaves a server knows it.
  if (mode && state !== 'removed') complain(t('screenShare.ended.connection', { mode }));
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
      complain(t('screenShare.error.audioUnavailable'));
      changeSound(false).catch((error) => console.warn('[screen-share]', error));
    }),
    orvaneOn('media:on-local-broadcast-ended', ({ connectionId, mode, reason }) => {
      const slot = mode as VideoSlot;
      if (connectionId !== useSharing.getState().owner?.connectionId || !isShared(slot)) return;
      console.warn(`[screen-share] ${slot} broadcast ended server-side (${reason})`);
      void stop(slot);
      complain(t(`screenShare.ended.${reason}`, { mode: t(`screenShare.${slot}Label`) }));
    }),
    useMainStore.subscribe((now, before) => now.connections !== before.connections && watchOwner()),
  ];
  return () => {
    ends.forEach((end) => end());
    stopAll();
  };
}
