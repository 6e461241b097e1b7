import type { Language } from './languages';
import { isolated, writtenNumber } from './numbers';

export type Values = Record<string, string | number | null | undefined>;
type Catalog = Record<string, string>;

// catalogs/LANGUAGE/AREA.json, where the area is the first word of its keys. The back end embeds the same files.
// Every window has to read what it loads: so only its own language, and no errors, which come from the back end.
const fetched = import.meta.glob<Record<string, Catalog>>('./texts/*.ts', { import: 'default' });
const files: Record<string, Catalog> = {};
const loaded = new Set<Language>();

/** Until it is done, `translate` answers in the language that came before. Answers whether there was anything to fetch. */
export async function loadLanguage(language: Language): Promise<boolean> {
  if (loaded.has(language)) return false;
  Object.assign(files, await fetched[`./texts/${language}.ts`]());
  loaded.add(language);
  return true;
}

/** An area's texts, if this window has loaded them. */
export function textsOf(language: Language, area: string): Catalog {
  return files[`../catalogs/${language}/${area}.json`] ?? {};
}

function lookUp(language: Language, key: string): string | undefined {
  return textsOf(language, key.split('.', 1)[0])[key];
}

function lookUpElsewhere(key: string): string | undefined {
  for (const language of loaded) {
    const text = lookUp(language, key);
    if (text !== undefined) return text;
  }
}

/** Numbers may be ids or ports: they aren't grouped. */
function inserted(language: Language, value: string | number): string {
  return isolated(language, typeof value === 'number' ? writtenNumber(language, value, { useGrouping: false }) : value);
}

export function translate(language: Language, key: string, values?: Values): string {
  const text = lookUp(language, key) ?? lookUpElsewhere(key) ?? key;
  if (!values) return text;
  return text.replace(/\{(\w+)\}/g, (written, name) => {
    const value = Object.hasOwn(values, name) ? values[name] : null;
    return value === null || value === undefined ? written : inserted(language, value);
  });
}
