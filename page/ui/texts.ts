import { intlLocale } from '../i18n';

interface InitialsRule {
  /** Leaves "[AFK]" out and splits at "_", "." and "-" too. */
  nickname?: boolean;
  /** How many characters a name of one word gives. */
  ofOneWord?: 1 | 2;
}

export function initials(name: string, { nickname = false, ofOneWord = 2 }: InitialsRule = {}): string {
  const plain = (nickname && name.replace(/\[[^[\]]*\]/g, '').trim()) || name;
  const words = plain
    .split(nickname ? /[\s_.-]+/ : /\s+/)
    .filter(Boolean)
    .map((word) => [...word]);
  if (words.length === 0) return '?';
  return (words.length === 1 ? words[0].slice(0, ofOneWord).join('') : words[0][0] + words[1][0]).toUpperCase();
}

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

export function formatBytes(bytes: number, { units, decimals, zeroIsUnknown }: SizeRule = SIZE_RULES.plain): string {
  if (!Number.isFinite(bytes) || bytes < 0 || (bytes === 0 && zeroIsUnknown)) return '—';
  let unit = 0;
  let value = bytes;
  for (; value >= 1024 && unit < units.length - 1; unit++) value /= 1024;
  return `${value.toFixed(unit === 0 ? 0 : decimals(value))} ${units[unit]}`;
}

const FORMS = {
  short: { dateStyle: 'short', timeStyle: 'short' },
  medium: { dateStyle: 'medium', timeStyle: 'short' },
  date: { dateStyle: 'medium' },
  numericDate: { day: 'numeric', month: 'numeric', year: 'numeric' },
  dayOfYear: { day: 'numeric', month: 'numeric' },
  time: { hour: '2-digit', minute: '2-digit' },
} satisfies Record<string, Intl.DateTimeFormatOptions>;
type DateForm = keyof typeof FORMS;

const formats = new Map<string, Intl.DateTimeFormat>();

/** In the user's language. */
export function writtenDate(date: Date, form: DateForm): string {
  // Making a format costs far more than using one. It keeps its time zone, and the computer may travel.
  const key = `${intlLocale()} ${form} ${date.getTimezoneOffset()}`;
  if (!formats.has(key)) formats.set(key, new Intl.DateTimeFormat(intlLocale(), FORMS[form]));
  return formats.get(key)!.format(date);
}

/** The same; a dash for no time. */
export const formatDate = (milliseconds: number | undefined, form: DateForm = 'medium'): string =>
  milliseconds && Math.abs(milliseconds) < 8.64e15 ? writtenDate(new Date(milliseconds), form) : '—';

/** Servers count in seconds, the program in milliseconds. */
export const toMilliseconds = (time = 0) => (time > 1e12 ? time : time * 1000);

/** At most two units: "2d 5h", "3h 20m", "45m", "59s". */
export function formatDuration(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds) || 0);
  const days = Math.floor(whole / 86_400);
  const hours = Math.floor((whole % 86_400) / 3600);
  const minutes = Math.floor((whole % 3600) / 60);
  if (whole < 60) return `${whole}s`;
  if (days > 0) return hours > 0 ? `${days}d ${hours}h` : `${days}d`;
  if (hours > 0) return minutes > 0 ? `${hours}h ${minutes}m` : `${hours}h`;
  return `${minutes}m`;
}

/** With the separators of the user's language. */
export const formatCount = (count: number) => count.toLocaleString(intlLocale());
