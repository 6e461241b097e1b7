// How loud others are played here. Decibels on this scale are 10·log2 of the gain, unlike those of the settings.
import { clamp } from '../../lib/numbers';
import { asRecord, readJson, writeSetting } from '../../lib/settings';
import { formatNumber, withUnit } from '../../ui/amounts';

export interface ClientAudio {
  muted: boolean;
  /** Percent, 0 to 400. */
  volume: number;
  latencyMs: number;
}

export const DEFAULT_CLIENT_AUDIO: ClientAudio = { muted: false, volume: 100, latencyMs: 100 };
export const CLIENT_AUDIO_PREFIX = 'orvane.settings.clientAudio.';

const numberOr100 = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 100);
const isAudible = (gain: number) => Number.isFinite(gain) && gain > 0;

const clampPercent = (percent: unknown) => clamp(Math.round(numberOr100(percent)), 0, 400);
export const gainToPercent = (gain: number) => (isAudible(gain) ? clampPercent(gain * 100) : 0);

/** The slider runs from 0 (-30 dB) over 100 (unchanged) to 200 (+20 dB). */
export function sliderToGain(position: number): number {
  const offset = clamp(position, 0, 200) - 100;
  return 2 ** (offset > 0 ? offset / 50 : offset * 0.03);
}

export function gainToSlider(gain: number): number {
  if (!isAudible(gain)) return 0;
  const decibels = 10 * Math.log2(gain);
  return 100 + (decibels > 0 ? decibels * 5 : (decibels * 10) / 3);
}

export function percentLabel(percent: number): string {
  if (!isAudible(percent)) return '-∞ dB';
  const decibels = Math.round(100 * Math.log2(percent / 100)) / 10;
  return withUnit(`${decibels > 0 ? '+' : ''}${formatNumber(decibels, 1)}`, 'dB');
}

export function normalizeClientAudio(stored: unknown): ClientAudio {
  const { muted, volume, latencyMs } = asRecord(stored);
  return { muted: Boolean(muted), volume: clampPercent(volume), latencyMs: clamp(numberOr100(latencyMs), 80, 400) };
}

export const sameClientAudio = (a: ClientAudio, b: ClientAudio) =>
  a.muted === b.muted && a.volume === b.volume && a.latencyMs === b.latencyMs;

const keyOf = (serverUid?: string | null) => CLIENT_AUDIO_PREFIX + (serverUid?.trim() || 'global');

/** By the clients' unique ids. */
export function loadClientAudio(serverUid?: string | null): Map<string, ClientAudio> {
  const stored = Object.entries(asRecord(readJson(keyOf(serverUid))));
  return new Map(stored.map(([uniqueId, setting]) => [uniqueId, normalizeClientAudio(setting)]));
}

export const getClientAudio = (serverUid: string | null | undefined, uniqueId: string) =>
  loadClientAudio(serverUid).get(uniqueId);

export function saveClientAudio(serverUid: string | null | undefined, uniqueId: string, setting: ClientAudio): void {
  const all = loadClientAudio(serverUid).set(uniqueId, normalizeClientAudio(setting));
  if (sameClientAudio(all.get(uniqueId)!, DEFAULT_CLIENT_AUDIO)) all.delete(uniqueId);
  writeSetting(keyOf(serverUid), all.size > 0 ? JSON.stringify(Object.fromEntries(all)) : null);
}
