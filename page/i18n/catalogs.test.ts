import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { LANGUAGES } from './languages';

const catalogs: Record<string, Record<string, string>> = {};
const misfiled: string[] = [];
const files = import.meta.glob<Record<string, string>>('./catalogs/*/*.json', { eager: true, import: 'default' });
for (const [path, texts] of Object.entries(files)) {
  const [, , language, area] = path.replace('.json', '').split('/');
  misfiled.push(...Object.keys(texts).filter((key) => !key.startsWith(`${area}.`)));
  catalogs[language] = { ...catalogs[language], ...texts };
}

const placeholders = (text?: string) => text && [...new Set(text.match(/\{\w+\}/g))].sort();

test('every language of the picker has its texts, and every text a language', () => {
  const loaded = Object.keys(import.meta.glob('./texts/*.ts')).map((path) =>
    path.slice('./texts/'.length, -'.ts'.length),
  );
  const listed = LANGUAGES.map(({ code }) => code).sort();
  expect([Object.keys(catalogs).sort(), loaded.sort()]).toEqual([listed, listed]);
});

test('every text stands in the file of its area', () => expect(misfiled).toEqual([]));

test.each(Object.keys(catalogs))('"%s" has the keys and placeholders of "en", and no empty text', (language) => {
  const texts = catalogs[language];
  expect(Object.keys(texts).sort()).toEqual(Object.keys(catalogs.en).sort());
  for (const key in texts) expect(placeholders(texts[key]), key).toEqual(placeholders(catalogs.en[key]));
  expect(Object.keys(texts).filter((key) => !texts[key].trim())).toEqual([]);
});

const sources = ['page', 'src']
  .flatMap((folder) => readdirSync(folder, { recursive: true }).map((name) => `${folder}/${name}`))
  .filter((path) => /\.(tsx?|[ch]pp)$/.test(path) && !path.includes('.test.'))
  .map((path) => readFileSync(path, 'utf8'));
const found = (pattern: RegExp) => sources.flatMap((code) => [...code.matchAll(pattern)]);

test('every key that the page or the back end names has a text', () => {
  const keys = found(/\bt\(\s*['"](\w+\.[\w.-]+)['"]\s*[,)]|"(error\.[a-zA-Z]+)"/g).map(
    (match) => match[1] ?? match[2],
  );
  expect(keys.filter((key) => !(key in catalogs.en))).toEqual([]);
});

test('the page shows no text of a failure itself: it does not load them', () =>
  expect(found(/\bt\(\s*'(error\.\w+)'/g).map(([, key]) => key)).toEqual([]));

// fail("error.personGone", {{"name", nickname}})
test('a failure of the back end has the values that its text names', () => {
  for (const { 1: key, 0: call, index, input } of found(/(?:\bfail\(|\bError\{|\breturn \{|\? *\{)"(error\.\w+)"/g)) {
    const given: string[] = [];
    const rest = input.slice(index + call.length);
    let depth = 0;
    for (const brace of rest.matchAll(/^[^,]|\{("(\w+)",)?|\}/g)) {
      depth += brace[0] === '}' ? -1 : 1;
      if (depth === 2 && brace[2]) given.push(`{${brace[2]}}`);
      if (depth === 0 || (brace.index === 0 && brace[0] !== '{')) break;
    }
    expect(given.sort(), key).toEqual(placeholders(catalogs.en[key]));
  }
});
