import { intlLocale } from '../../i18n';

const UNITS = [
  ['year', 31_536_000],
  ['month', 2_592_000],
  ['week', 604_800],
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const;

/** "yesterday", "3 weeks ago"; a dash for no time. */
export function agoText(seconds: number, now = Date.now() / 1000): string {
  if (!seconds) return '—';
  const passed = seconds - now;
  const [unit, length] = UNITS.find(([, length]) => Math.abs(passed) >= length) ?? ['minute', Infinity];
  return new Intl.RelativeTimeFormat(intlLocale(), { numeric: 'auto' }).format(Math.round(passed / length), unit);
}
