// Numbers, sizes, rates and spans of time, as the user's language writes them.
import { locale, t } from '../i18n';
import { isolated, writtenNumber } from '../i18n/numbers';

const withDecimals = (decimals: number) => ({ minimumFractionDigits: decimals, maximumFractionDigits: decimals });

/** With exactly so many decimals. */
export const formatNumber = (value: number, decimals = 0) => writtenNumber(locale(), value, withDecimals(decimals));

/** As many decimals as it has, up to three. */
export const formatCount = (count: number) => writtenNumber(locale(), count);

/** An id, a port or another number that isn't grouped. */
export const formatPlainly = (number: number) => writtenNumber(locale(), number, { useGrouping: false });

/** Of 100, not of 1. */
export const formatPercent = (percent: number, decimals = 0) =>
  isolated(locale(), writtenNumber(locale(), percent / 100, { style: 'percent', ...withDecimals(decimals) }));

/** For units that are the same in all languages, such as "dB". */
export const withUnit = (number: string, unit: string) => isolated(locale(), `${number} ${unit}`);

function inUnit(value: number, unit: string, decimals = 0, unitDisplay: 'short' | 'long' = 'short'): string {
  const options = { style: 'unit', unit, unitDisplay, ...withDecimals(decimals) } as const;
  return isolated(locale(), writtenNumber(locale(), value, options));
}

export const formatMilliseconds = (value: number, decimals = 0) => inUnit(value, 'millisecond', decimals);

interface SizeRule {
  units: readonly string[];
  /** For every unit but the first, which has none. */
  decimals(value: number): number;
  /** A size of 0 means that nobody knows it. */
  zeroIsUnknown?: boolean;
}

export const SIZE_RULES = {
  plain: { units: ['B', 'KB', 'MB'], decimals: () => 1 },
  traffic: { units: ['Bytes', 'KiB', 'MiB', 'GiB', 'TiB'], decimals: () => 2 },
  download: { units: ['B', 'KB', 'MB', 'GB'], decimals: (value) => (value < 10 ? 1 : 0), zeroIsUnknown: true },
  file: { units: ['B', 'KiB', 'MiB', 'GiB', 'TiB'], decimals: (value) => (value < 10 ? 2 : 1), zeroIsUnknown: true },
} satisfies Record<string, SizeRule>;

export function formatBytes(
  bytes: number,
  { units, decimals, zeroIsUnknown }: SizeRule = SIZE_RULES.plain,
  per = '',
): string {
  if (!Number.isFinite(bytes) || bytes < 0 || (bytes === 0 && zeroIsUnknown)) return '—';
  let unit = 0;
  let value = bytes;
  for (; value >= 1024 && unit < units.length - 1; unit++) value /= 1024;
  return withUnit(formatNumber(value, unit === 0 ? 0 : decimals(value)), units[unit] + per);
}

/** Days, hours, minutes and seconds. */
const partsOf = (seconds: number) =>
  [Math.floor(seconds / 86_400), Math.floor(seconds / 3600) % 24, Math.floor(seconds / 60) % 60, seconds % 60] as const;

/** At most two units, and no seconds beside others: "2d 5h", "3h 20m", "45m", "59s". */
export function formatDuration(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds) || 0);
  if (whole < 60) return t('common.duration.s', { count: whole });
  const parts = partsOf(whole).slice(0, 3);
  const first = parts.findIndex((count) => count > 0);
  return parts
    .map((count, at) => count > 0 && at < first + 2 && t(`common.duration.${'dhm'[at]}`, { count }))
    .filter(Boolean)
    .join(' ');
}

/** 65 seconds are "1:05"; from one hour on "1:01:05". */
export function formatClock(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  const two = (number: number) => String(number).padStart(2, '0');
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60];
  return `${hours > 0 ? `${hours}:${two(minutes)}` : minutes}:${two(whole % 60)}`;
}

/** "2 days 0 hr 5 min 1 sec", from the largest unit that counts; `toTheMinute` drops the seconds after the first one. */
export function durationText(seconds: number, toTheMinute = false): string {
  const [day, hour, minute, second] = partsOf(Math.max(0, Math.floor(seconds)));
  const parts = Object.entries({ day, hour, minute, ...(!(toTheMinute && seconds >= 60) && { second }) });
  const first = parts.findIndex(([unit, count]) => count > 0 || unit === 'second');
  return parts
    .slice(first)
    .map(([unit, count]) => inUnit(count, unit, 0, unit === 'day' ? 'long' : 'short'))
    .join(' ');
}
