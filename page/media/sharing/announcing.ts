// Tells the server of the own broadcasts, and divides between them what it grants.
import { orvaneInvoke } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { t } from '../../i18n';
import { rtc } from '../rtc-client';
import { SLOTS, type VideoSlot } from '../slots';
import type { Share } from './capturing';
import { combinedRequest, divide } from './quality';
import { type Audience, useSharing } from './state';

export const shares: Partial<Record<VideoSlot, Share>> = {};
/** For whom a source was chosen that they don't see yet. */
export const audiences: Partial<Record<VideoSlot, Audience>> = {};

export const other = (slot: VideoSlot): VideoSlot => (slot === 'screen' ? 'camera' : 'screen');

export function applyLimit(slot: VideoSlot, maxBitrate: number): void {
  const share = shares[slot];
  if (!share) return;
  rtc.limit(slot, {
    maxBitrate,
    maxFramerate: share.frameRate,
    degradationPreference: share.hint === 'motion' ? 'maintain-framerate' : 'maintain-resolution',
    priority: slot === 'screen' ? 'high' : 'low',
  });
}

async function tellServer(slot: VideoSlot, share: Share): Promise<void> {
  const audioSsrc = slot === 'screen' ? rtc.programSoundSsrc() : 0;
  const answer = await orvaneInvoke(slot === 'screen' ? 'media:start-screen-share' : 'media:start-camera', {
    ssrc: rtc.ssrcOf(slot),
    ...(audioSsrc && { audioSsrc }),
    maxBitrate: share.requestedBps,
    keyframeInterval: 0,
    channel: audiences[slot]?.channel,
    ...useSharing.getState().owner,
  });
  share.grantedBps = answer?.bitrate || share.requestedBps;
}

/** The shared screen's sound has begun or ended. */
export async function announceSound(): Promise<void> {
  if (shares.screen?.grantedBps) await tellServer('screen', shares.screen);
}

export async function announce(slot: VideoSlot, limit: number): Promise<void> {
  const share = shares[slot]!;
  if (!rtc.ssrcOf(slot)) throw new Error(t('screenShare.error.streamIdFailed'));
  if (!rtc.isTaken(slot)) throw new Error(t('screenShare.notSupported'));
  const isSecond = (shares[other(slot)]?.grantedBps ?? 0) > 0;
  share.requestedBps = isSecond ? combinedRequest(shares.screen!.targetBps, limit) : share.targetBps;
  await tellServer(slot, share);
  delete audiences[slot];
  await balance(limit, slot);
}

async function request(slot: VideoSlot, bitrate: number): Promise<void> {
  const share = shares[slot];
  if (!share || share.requestedBps === bitrate) return;
  share.requestedBps = bitrate;
  const answer = await orvaneInvoke('media:configure-broadcast', {
    ...useSharing.getState().owner,
    mode: slot,
    bitrate,
  }).catch((error) => ({ ok: false, reason: 'failed', message: errorText(error), bitrate: undefined }));
  if (answer.ok && answer.bitrate) share.grantedBps = answer.bitrate;
  else console.warn(`[screen-share] broadcastvideoconfigure ${slot} ${bitrate} failed`, answer.reason, answer.message);
}

/** Screen and camera share what the server grants. `announced` has just asked for it. */
export async function balance(limit: number, announced?: VideoSlot): Promise<void> {
  const granted = SLOTS.filter((slot) => (shares[slot]?.grantedBps ?? 0) > 0);
  const { screen, camera } = shares;
  const wanted =
    screen && granted.length === 2 ? combinedRequest(screen.targetBps, limit) : (shares[granted[0]]?.targetBps ?? 0);
  for (const slot of granted) if (slot !== announced) await request(slot, wanted);
  if (granted.length === 2 && screen && camera) {
    const parts = divide(Math.min(screen.grantedBps, camera.grantedBps));
    for (const slot of granted) applyLimit(slot, parts[slot]);
  } else if (granted.length === 1) {
    const share = shares[granted[0]];
    if (share) applyLimit(granted[0], Math.min(share.targetBps, share.grantedBps));
  }
}
