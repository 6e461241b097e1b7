import { intlLocale } from '../i18n';

const LONGEST_LINE = 300;

/**
 * What others wrote, for a place where it is cut off at the end of its line: a hundred letters are seen there, and to
 * find that end in joined letters such as Arabic, the web view needs time by the square of their number.
 */
export const lineOf = (text: string): string => (text.length > LONGEST_LINE ? `${text.slice(0, LONGEST_LINE)}…` : text);

/** "Guests · 12 members"; what isn't there is left out. */
export const joined = (...parts: (string | false | 0 | null | undefined)[]) => parts.filter(Boolean).join(' · ');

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

const FORMS = {
  short: { dateStyle: 'short', timeStyle: 'short' },
  medium: { dateStyle: 'medium', timeStyle: 'short' },
  toTheSecond: { dateStyle: 'short', timeStyle: 'medium' },
  date: { dateStyle: 'medium' },
  longDate: { dateStyle: 'long' },
  numericDate: { day: 'numeric', month: 'numeric', year: 'numeric' },
  paddedDate: { day: '2-digit', month: '2-digit', year: 'numeric' },
  dayOfYear: { day: 'numeric', month: 'numeric' },
  time: { hour: '2-digit', minute: '2-digit' },
  timeToTheSecond: { timeStyle: 'medium' },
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

/** Servers count in seconds, the program in milliseconds. */
export const toMilliseconds = (time = 0) => (time > 1e12 ? time : time * 1000);

/** A time of either kind, in the user's language; a dash for none. */
export function formatDate(time: number | undefined, form: DateForm = 'medium'): string {
  const milliseconds = toMilliseconds(time);
  return milliseconds && Math.abs(milliseconds) < 8.64e15 ? writtenDate(new Date(milliseconds), form) : '—';
}
