import { intlLocaleOf, isRightToLeft, type Language } from './languages';

// Making a format costs far more than using one, and some numbers are written anew every second.
const formats = new Map<string, Intl.NumberFormat>();

export function writtenNumber(language: Language, value: number, options?: Intl.NumberFormatOptions): string {
  // The first format of a page takes 12 ms. Only Persian has digits of its own.
  if (!options && language !== 'fa' && /^\d{1,3}$/.test(`${value}`)) return `${value}`;
  const key = `${language} ${JSON.stringify(options)}`;
  if (!formats.has(key)) formats.set(key, new Intl.NumberFormat(intlLocaleOf(language), options));
  return formats.get(key)!.format(value);
}

/** In a text from right to left, a name, a path or a number with its unit keeps an order of its own. */
export const isolated = (language: Language, text: string) =>
  isRightToLeft(language) && text ? `\u2068${text}\u2069` : text;
