import { durationText } from '../../ui';

/** The back end writes a server's uptime in German, whatever the language. */
export function translatedUptime(text: string, toTheMinute?: boolean): string {
  const found = /^(\d+) Tage? (\d+) Stunden (\d+) Minuten (\d+) Sekunden$/.exec(text);
  if (!found) return text;
  const [, days, hours, minutes, seconds] = found.map(Number);
  return durationText(((days * 24 + hours) * 60 + minutes) * 60 + seconds, toTheMinute);
}
