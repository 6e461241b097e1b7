import { locale, t } from '../../i18n';

export function durationText(days: number, hours: number, minutes: number, seconds: number): string {
  const dayLabel = days === 1 ? t('timestamp.day') : t('timestamp.days');
  return t('timestamp.onlineDuration', { days, dayLabel, hours, minutes, seconds });
}

/** The back end writes a server's uptime in German. */
export function translatedUptime(text: string): string {
  const found = locale() !== 'de' && /^(\d+) Tage? (\d+) Stunden (\d+) Minuten (\d+) Sekunden$/.exec(text);
  if (!found) return text;
  const [, days, hours, minutes, seconds] = found.map(Number);
  return durationText(days, hours, minutes, seconds);
}
