import { durationText } from '../../ui';

/** The back end writes a server's uptime in German, whatever the language. `toTheMinute` leaves out the seconds after the first minute. */
export function translatedUptime(text: string, toTheMinute = false): string {
  const found = /^(\d+) Tage? (\d+) Stunden (\d+) Minuten (\d+) Sekunden$/.exec(text);
  if (!found) return text;
  const [, days, hours, minutes, seconds] = found.map(Number);
  const isShort = toTheMinute && days + hours + minutes > 0;
  return durationText(days, hours, minutes, isShort ? undefined : seconds);
}
