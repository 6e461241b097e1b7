// How the figures of a connection are read and written.
import { clamp } from '../../lib/numbers';
import { formatBytes, formatClock, formatNumber, formatPercent, SIZE_RULES, withUnit } from '../../ui';

export interface Sample {
  /** In milliseconds. */
  ping: number;
  /** In percent. */
  loss: number;
}

export const POLL_MS = 2000;
/** Two minutes. */
const KEPT_SAMPLES = 60;

export const withSample = (samples: Sample[], sample: Sample) => [...samples, sample].slice(-KEPT_SAMPLES);

export type Quality = 'good' | 'fair' | 'poor';

export function qualityOf({ ping, loss }: Sample): Quality {
  const lost = Number.isFinite(loss) ? loss : 0;
  if (ping < 80 && lost < 1) return 'good';
  return ping < 160 && lost < 5 ? 'fair' : 'poor';
}

export function writtenCount(count: number): string {
  if (!Number.isFinite(count) || count < 0) return '—';
  if (count >= 1e6) return withUnit(formatNumber(count / 1e6, 2), 'M');
  if (count >= 1000) return withUnit(formatNumber(count / 1000, 2), 'k');
  return formatNumber(count, Number.isInteger(count) ? 0 : 2);
}

export const writtenBytes = (bytes: number) => formatBytes(bytes, SIZE_RULES.traffic);
/** What the server doesn't tell comes as -1. */
export const writtenRate = (bytes: number) => formatBytes(bytes, SIZE_RULES.traffic, '/s');
export const writtenPercent = (percent: number) => (percent >= 0 ? formatPercent(percent, 2) : '—');

/** "1:02:05", or "01:05" below an hour. */
export const writtenClock = (milliseconds: number) => formatClock(milliseconds / 1000).padStart(5, '0');

const PING_SCALES = [50, 100, 150, 200, 300, 500, 750, 1000, 2000, 5000];

export function pingScale(samples: Sample[]): number {
  const wanted = 1.15 * Math.max(50, ...samples.map(({ ping }) => ping));
  return PING_SCALES.find((scale) => scale >= wanted) ?? Math.ceil(wanted / 1000) * 1000;
}

export const lossScale = (samples: Sample[]) => Math.max(5, ...samples.map(({ loss }) => loss));

export const CHART = { width: 300, height: 84, padding: 6 };

/** The points of a line through the values, from the oldest at the left to the newest at the right. */
export function linePoints(values: number[], highest: number): string {
  const { width, height, padding } = CHART;
  const step = width / Math.max(values.length - 1, 1);
  return values
    .map((value, at) => {
      const y = height - padding - (clamp(value, 0, highest) / highest) * (height - 2 * padding);
      return `${(at * step).toFixed(1)},${y.toFixed(1)}`;
    })
    .join(' ');
}
