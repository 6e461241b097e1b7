import { intlLocale } from '../../i18n';

// Making a format costs far more than using one, and some durations are written anew every second.
const formats = new Map<string, Intl.NumberFormat>();

function written(count: number, unit: string): string {
  const key = `${intlLocale()} ${unit}`;
  const options = { style: 'unit', unit, unitDisplay: unit === 'day' ? 'long' : 'short' } as const;
  if (!formats.has(key)) formats.set(key, new Intl.NumberFormat(intlLocale(), options));
  return formats.get(key)!.format(count);
}

/** "2 days 0 hr 5 min 1 sec" in the user's language, beginning with the largest unit that counts. */
export function durationText(days: number, hours: number, minutes: number, seconds?: number): string {
  const parts = Object.entries({
    day: days,
    hour: hours,
    minute: minutes,
    ...(seconds !== undefined && { second: seconds }),
  });
  const first = parts.findIndex(([unit, count]) => count > 0 || unit === 'second');
  return parts
    .slice(first)
    .map(([unit, count]) => written(count, unit))
    .join(' ');
}

/** The back end writes a server's uptime in German, whatever the language. `toTheMinute` leaves out the seconds after the first minute. */
export function translatedUptime(text: string, toTheMinute = false): string {
  const found = /^(\d+) Tage? (\d+) Stunden (\d+) Minuten (\d+) Sekunden$/.exec(text);
  if (!found) return text;
  const [, days, hours, minutes, seconds] = found.map(Number);
  const isShort = toTheMinute && days + hours + minutes > 0;
  return durationText(days, hours, minutes, isShort ? undefined : seconds);
}
