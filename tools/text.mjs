import { cpSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline/promises';

const folder = new URL('../page/i18n/catalogs/', import.meta.url);
const languages = readdirSync(folder);
const [key = '', ...given] = process.argv.slice(2);
const fileOf = (language) => new URL(`${language}/${key.split('.')[0]}.json`, folder);

function stop(problem) {
  console.error(problem);
  process.exit(1);
}

/** [key, text as it is written in the file]: other texts keep their escapes. */
function entriesOf(language) {
  const file = existsSync(fileOf(language)) ? readFileSync(fileOf(language), 'utf8') : '';
  return Array.from(file.matchAll(/^ {2}"(.+?)": (".*"),?$/gm), ([, name, written]) => [name, written]);
}

function write(language, text) {
  const entries = entriesOf(language).filter(([name]) => name !== key);
  const next = entries.findIndex(([name]) => name > key);
  if (text !== undefined) entries.splice(next < 0 ? entries.length : next, 0, [key, JSON.stringify(text)]);
  if (entries.length === 0) return rmSync(fileOf(language), { force: true });
  const lines = entries.map(([name, written]) => `  "${name}": ${written}`);
  writeFileSync(fileOf(language), `{\n${lines.join(',\n')}\n}\n`);
}

if (key === '--begin') {
  const [code] = given;
  if (!/^[a-z]{2}$/.test(code) || languages.includes(code)) stop('Which new language? Such as: tools/text --begin sv');
  cpSync(new URL('en', folder), new URL(code, folder), { recursive: true });
  const loader = new URL('../texts/en.ts', folder);
  writeFileSync(new URL(`${code}.ts`, loader), readFileSync(loader, 'utf8').replaceAll('/en/', `/${code}/`));
  console.log(`Its texts are in page/i18n/catalogs/${code}. Add it to page/i18n/languages.ts.`);
  process.exit();
}

const known = Object.fromEntries(
  languages.flatMap((language) => {
    const entry = entriesOf(language).find(([name]) => name === key);
    return entry ? [[language, JSON.parse(entry[1])]] : [];
  }),
);

if (!/^\w+\.[\w.-]+$/.test(key)) stop('Which text? Such as: tools/text common.undo en=Undo de=Rückgängig');
if (given.length === 0) {
  if (!known.en) stop(`There is no "${key}" yet.`);
  for (const language of languages) console.log(`${language}=${known[language]}`);
  process.exit();
}
if (given[0] === '--remove') {
  for (const language of languages) write(language);
  process.exit();
}

const texts = { ...known };
for (const argument of given) {
  const [, language, text] = /^(\w+)=(.*\S.*)$/s.exec(argument) ?? stop(`Not LANGUAGE=TEXT: ${argument}`);
  if (!languages.includes(language)) stop(`No such language: ${language}`);
  texts[language] = text;
}
if (!texts.en || !texts.de) stop('A new text needs "en" and "de".');

const missing = languages.filter((language) => !texts[language]);
const terminal = process.stdin.isTTY && createInterface({ input: process.stdin, output: process.stdout });
const ask = (language) => terminal.question(`${language}: `).catch(() => stop('\nNothing was written.'));
for (const language of missing) texts[language] = terminal && (await ask(language)).trim();
if (terminal) terminal.close();
const english = missing.filter((language) => !texts[language]);
for (const language of english) texts[language] = texts.en;

const placeholders = (text) => [...new Set(text.match(/\{\w+\}/g))].sort().join(' ');
const wrong = languages.filter((language) => placeholders(texts[language]) !== placeholders(texts.en));
if (wrong.length > 0) stop(`Other placeholders than in English: ${wrong.join(' ')}`);
for (const language of languages) if (texts[language] !== known[language]) write(language, texts[language]);
if (english.length > 0) console.log(`Still in English: ${english.join(' ')}`);
