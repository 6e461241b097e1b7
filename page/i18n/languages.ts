interface Known {
  code: string;
  intl: string;
  flag: string;
  /** Matches what older versions stored in place of the code. */
  names?: RegExp;
  /** Written from right to left. */
  rtl?: true;
}

/** In the order of the language picker. `tools/text --begin CODE` makes the texts of another one. */
export const LANGUAGES = [
  { code: 'en', intl: 'en-US', flag: '🇬🇧', names: /\benglish\b/ },
  { code: 'nl', intl: 'nl-NL', flag: '🇳🇱', names: /\bniederländisch\b|dutch/ },
  { code: 'pt', intl: 'pt-PT', flag: '🇵🇹', names: /\bportugiesisch\b|portuguese/ },
  { code: 'hu', intl: 'hu-HU', flag: '🇭🇺', names: /\bungarisch\b|hungarian/ },
  { code: 'es', intl: 'es-ES', flag: '🇪🇸', names: /\bspanisch\b|spanish/ },
  { code: 'de', intl: 'de-DE', flag: '🇩🇪', names: /\bdeutsch\b/ },
  { code: 'ru', intl: 'ru-RU', flag: '🇷🇺', names: /\brussisch\b|russian/ },
  { code: 'be', intl: 'be-BY', flag: '🇧🇾', names: /\bbelarusian\b|belarusisch|беларус/ },
  { code: 'fa', intl: 'fa-IR', flag: '🇮🇷', names: /\bpersian\b|farsi|persisch|فارسی/, rtl: true },
  { code: 'it', intl: 'it-IT', flag: '🇮🇹', names: /\bitalienisch\b|italian/ },
  { code: 'tr', intl: 'tr-TR', flag: '🇹🇷', names: /\btürkisch\b|turkish/ },
  { code: 'pl', intl: 'pl-PL', flag: '🇵🇱', names: /\bpolnisch\b|polish/ },
] as const satisfies Known[];

export type Language = (typeof LANGUAGES)[number]['code'];

export function isLanguage(code: string): code is Language {
  return LANGUAGES.some((language) => language.code === code);
}

const knownAs = (code: string): Known | undefined => LANGUAGES.find((language) => language.code === code);
export const intlLocaleOf = (code: string) => knownAs(code)?.intl ?? 'de-DE';
export const isRightToLeft = (code: string) => knownAs(code)?.rtl === true;

/** "pt-BR" and "en_US.UTF-8" name a language; anything unknown gives German. */
export function languageOfLocale(locale: string): Language {
  const code = locale.split(/[-_]/)[0].toLowerCase();
  return isLanguage(code) ? code : 'de';
}

export function languageOfStored(stored: string | null | undefined): Language {
  const text = stored?.trim() ?? '';
  if (isLanguage(text)) return text;
  return LANGUAGES.find(({ flag, names }) => text.includes(flag) || names.test(text.toLowerCase()))?.code ?? 'de';
}
