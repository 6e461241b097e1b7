import type { Language } from './languages';

export type Values = Record<string, string | number | null | undefined>;
type Catalog = Record<string, string>;

// catalogs/LANGUAGE/AREA.json, where the area is the first word of its keys. The back end embeds the same files.
// Every window has to read what it loads: so only its own language, and these two, which fill the gaps. Errors come
// from the back end in the user's language.
const files = import.meta.glob<Catalog>(['./catalogs/{en,de}/*.json', '!./catalogs/*/error.json'], {
  eager: true,
  import: 'default',
});
const others = import.meta.glob<Catalog>(
  ['./catalogs/*/*.json', '!./catalogs/{en,de}/*.json', '!./catalogs/*/error.json'],
  {
    import: 'default',
  },
);

/** Until it is done, `translate` answers in English. Answers whether there was anything to fetch. */
export async function loadLanguage(language: Language): Promise<boolean> {
  const missing = Object.keys(others).filter((path) => path.startsWith(`./catalogs/${language}/`) && !files[path]);
  await Promise.all(missing.map(async (path) => (files[path] = await others[path]())));
  return missing.length > 0;
}

/** An area's texts, as far as this window has loaded them. */
export function textsOf(language: Language, area: string): Catalog {
  return files[`./catalogs/${language}/${area}.json`] ?? {};
}

function lookUp(language: Language, key: string): string | undefined {
  return textsOf(language, key.split('.', 1)[0])[key];
}

export function translate(language: Language, key: string, values?: Values): string {
  const text = lookUp(language, key) ?? lookUp('en', key) ?? lookUp('de', key) ?? key;
  if (!values) return text;
  return text.replace(/\{(\w+)\}/g, (written, name) =>
    String((Object.hasOwn(values, name) ? values[name] : null) ?? written),
  );
}
