import { createContext, type ReactNode, useContext, useEffect, useMemo, useSyncExternalStore } from 'react';
import { orvaneInvoke, orvaneOn, orvaneSend } from '../bridge';
import { followSetting, readText, writeSetting } from '../lib/settings';
import {
  intlLocaleOf,
  isLanguage,
  isRightToLeft,
  type Language,
  languageOfLocale,
  languageOfStored,
} from './languages';
import { loadLanguage, translate, type Values } from './translate';

export type Translate = (key: string, values?: Values) => string;

const STORAGE_KEY = 'orvane.settings.application.language';
const stored = () => readText(STORAGE_KEY);
const listeners = new Set<(language: Language) => void>();
// A new user's first window settles it anew, with the same result as a rule.
let current = stored() === null ? languageOfLocale(navigator.language) : languageOfStored(stored());
/** Rises with every change of the language or its texts. */
let revision = 0;
markDocument();

/** To be awaited before anything is drawn or told. */
export const textsLoaded = loadLanguage(current);

function markDocument(): void {
  const root = document.documentElement;
  root.lang = root.dataset.locale = current;
  root.dir = isRightToLeft(current) ? 'rtl' : 'ltr';
}

function announce(): void {
  revision++;
  for (const listener of [...listeners]) listener(current);
}

function apply(language: Language): void {
  if (language === current) return; // else all windows would draw everything anew at each start
  current = language;
  markDocument();
  announce();
  void loadLanguage(language).then((fetched) => fetched && current === language && announce());
}

function storeAndApply(language: Language): void {
  if (stored() !== language) writeSetting(STORAGE_KEY, language);
  apply(language); // also where it can't be stored
}

/** The page is drawn anew when the language changes. Only what is kept from that (`memo`, `useMemo`) takes `useI18n`. */
export const t: Translate = (key, values) => translate(current, key, values);
export const locale = (): Language => current;
export const intlLocale = (): string => intlLocaleOf(current);

export function onLanguageChanged(listener: (language: Language) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function setLocale(code: string): void {
  if (!isLanguage(code)) return;
  const changed = stored() !== code;
  storeAndApply(code);
  if (changed) orvaneSend('app:sync-application-language', { language: code });
}

/** Once, by the main window: settles on the stored language or the system's, and tells the back end. */
export async function startLanguage(): Promise<void> {
  const systemLocale = () => orvaneInvoke('app:get-system-locale').catch(() => navigator.language);
  storeAndApply(stored() ? languageOfStored(stored()) : languageOfLocale((await systemLocale()) || 'de-DE'));
  orvaneSend('app:sync-application-language', { language: current });
}

function applyStored(): void {
  if (stored()) apply(languageOfStored(stored()));
}

function followOthers(): () => void {
  applyStored(); // it may have been chosen while this window's texts were loading
  const stops = [
    followSetting(STORAGE_KEY, applyStored),
    orvaneOn('app:on-application-language-changed', (announced) =>
      storeAndApply(languageOfStored(typeof announced === 'string' ? announced : announced?.language)),
    ),
  ];
  return () => stops.forEach((stop) => stop());
}

interface I18n {
  locale: Language;
  intlLocale: string;
  rtl: boolean;
  t: Translate;
  setLocale: typeof setLocale;
}

const Context = createContext<I18n | null>(null);

export function I18nProvider({ children }: { children: ReactNode }) {
  const texts = useSyncExternalStore(onLanguageChanged, () => revision);
  useEffect(followOthers, []);
  const value = useMemo<I18n>(
    () => ({
      locale: current,
      intlLocale: intlLocaleOf(current),
      rtl: isRightToLeft(current),
      t: (key, values) => translate(current, key, values),
      setLocale,
    }),
    [texts],
  );
  return <Context.Provider value={value}>{children}</Context.Provider>;
}

export function useI18n(): I18n {
  const value = useContext(Context);
  if (!value) throw new Error('useI18n must be used within I18nProvider');
  return value;
}
