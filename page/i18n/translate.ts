import type { Language } from './languages';

export type Values = Record<string, string | number | null | undefined>;

// catalogs/LANGUAGE/AREA.json, where the area is the first word of its keys. The back end embeds the same files.
const files = import.meta.glob<Record<string, string>>('./catalogs/*/*.json', { eager: true, import: 'default' });

function lookUp(language: Language, key: string): string | undefined {
  return files[`./catalogs/${language}/${key.split('.', 1)[0]}.json`]?.[key];
}

export function translate(language: Language, key: string, values?: Values): string {
  const text = lookUp(language, key) ?? lookUp('en', key) ?? lookUp('de', key) ?? key;
  if (!values) return text;
  return text.replace(/\{(\w+)\}/g, (written, name) =>
    String((Object.hasOwn(values, name) ? values[name] : null) ?? written),
  );
}
