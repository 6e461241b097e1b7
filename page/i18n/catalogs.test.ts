import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

const catalogs: Record<string, Record<string, string>> = {};
const misfiled: string[] = [];
const files = import.meta.glob<Record<string, string>>('./catalogs/*/*.json', { eager: true, import: 'default' });
for (const [path, texts] of Object.entries(files)) {
  const [, , language, area] = path.replace('.json', '').split('/');
  misfiled.push(...Object.keys(texts).filter((key) => !key.startsWith(`${area}.`)));
  catalogs[language] = { ...catalogs[language], ...texts };
}

const placeholders = (text?: string) => text && [...new Set(text.match(/\{\w+\}/g))].sort();

test('every text stands in the file of its area', () => expect(misfiled).toEqual([]));

test.each(Object.keys(catalogs))('"%s" has the keys and placeholders of "en", and no empty text', (language) => {
  const texts = catalogs[language];
  expect(Object.keys(texts).sort()).toEqual(Object.keys(catalogs.en).sort());
  for (const key in texts) expect(placeholders(texts[key]), key).toEqual(placeholders(catalogs.en[key]));
  expect(Object.keys(texts).filter((key) => !texts[key].trim())).toEqual([]);
});

test('every key that the page or the back end names has a text', () => {
  const sources = ['page', 'src']
    .flatMap((folder) => readdirSync(folder, { recursive: true }).map((name) => `${folder}/${name}`))
    .filter((path) => /\.(tsx?|[ch]pp)$/.test(path) && !path.includes('.test.'));
  const keys = sources.flatMap((path) =>
    [...readFileSync(path, 'utf8').matchAll(/\bt\(\s*['"](\w+\.[\w.-]+)['"]\s*[,)]/g)].map((match) => match[1]),
  );
  expect(keys.filter((key) => !(key in catalogs.en))).toEqual([]);
});
