import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path/posix';
import { expect, test } from 'vitest';

// From the top. A folder may import those after it; "views/*" are the single windows and panels, and "media" is one too.
const FLOORS = [
  ['main.tsx'],
  ['views'],
  ['views/*', 'media'],
  ['views/shared'],
  ['menus'],
  ['voice-control'],
  ['store'],
  ['services'],
  ['window'],
  ['ui'],
  ['i18n'],
  ['bridge'],
  ['contract'],
  ['lib'],
];

const root = 'page';

function folderOf(path: string): string {
  const [first, second, third] = path.split('/');
  if (path.startsWith('start')) return 'main.tsx';
  return first === 'views' && third ? `views/${second}` : first;
}

function floorOf(folder: string): number {
  const exact = FLOORS.findIndex((floor) => floor.includes(folder));
  return exact < 0 && folder.startsWith('views/') ? FLOORS.findIndex((floor) => floor.includes('views/*')) : exact;
}

const imports = readdirSync(root, { recursive: true, encoding: 'utf8' })
  .filter((file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$|^testing\//.test(file))
  .flatMap((file) => {
    const found = readFileSync(join(root, file), 'utf8').matchAll(
      /(\b(?:im|ex)port type [^;']*)?(?:\bfrom |\bimport |\bimport\()'(\.[^']*)'/g,
    );
    return Array.from(found, ([, isType, target]) => ({ file, target: join(dirname(file), target), isType: !!isType }));
  })
  .filter(({ target }) => !/^(assets|styles|\.\.\/resources|\.\.\/package)\b/.test(target));

test('no folder imports one above it', () => {
  expect(imports.length).toBeGreaterThan(500);
  const upwards = imports.filter(({ file, target }) => floorOf(folderOf(file)) > floorOf(folderOf(target)));
  expect(upwards.map(({ file, target }) => `${file} imports ${target}`)).toEqual([]);
});

// The web view asks for such a module without end when its window closes meanwhile, and all windows share one thread.
test('no module waits while it loads', () => {
  const sources = new Set(imports.map(({ file }) => file));
  const waiting = [...sources].filter((file) => {
    const lines = readFileSync(join(root, file), 'utf8').split('\n');
    return lines.some((line) => /^(?![\s/*]).*\bawait\b/.test(line) && !/\basync\b/.test(line));
  });
  expect(waiting).toEqual([]);
});

test('every style sheet is imported', () => {
  const imported = new Set(imports.map(({ target }) => target));
  const sheets = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((file) =>
    /^(?!styles|assets).*\.css$/.test(file),
  );
  expect(sheets.filter((file) => !imported.has(file))).toEqual([]);
});

test('texts that keep their blanks break inside words only when they must', () => {
  // Else the web view needs time by the square of a run of blanks, at each look.
  const slow = readdirSync(root, { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.css'))
    .flatMap((file) => readFileSync(join(root, file), 'utf8').match(/[^{}]*\{[^{}]*\}/g) ?? [])
    .filter((rule) => /white-space: pre-wrap/.test(rule) && /overflow-wrap: anywhere/.test(rule));
  expect(slow).toEqual([]);
});

test('every folder has its floor, and none import each other in a circle', () => {
  const uses = new Map<string, Set<string>>();
  for (const { file, target } of imports) {
    const [user, used] = [folderOf(file), folderOf(target)];
    expect(floorOf(user), user).toBeGreaterThanOrEqual(0);
    if (user !== used) uses.set(user, (uses.get(user) ?? new Set()).add(used));
  }
  const standsFree = (folder: string) => [...uses.get(folder)!].every((used) => !uses.has(used));
  for (let free; (free = [...uses.keys()].find(standsFree));) uses.delete(free);
  expect([...uses.keys()]).toEqual([]);
});

test('no window carries the schemas, which only the tests need', () => {
  const schemas = readdirSync(join(root, 'contract')).filter((file) =>
    readFileSync(join(root, 'contract', file), 'utf8').includes("from './shapes'"),
  );
  expect(schemas.length).toBeGreaterThan(10);
  const loaded = imports.filter(
    ({ file, target, isType }) => !isType && folderOf(file) !== 'contract' && schemas.includes(`${target.slice(9)}.ts`),
  );
  expect(loaded).toEqual([]);
});

// The main store follows the active connection. A window that is bound to another one would show and change that.
const OF_CONNECTION =
  /useConnectedId|useMainStore\([^;]*\b(tree|serverInfo|channelInfo|userInfo|connectionState|activeConnectionId)\b/;
const FOLLOW_ACTIVE = ['bookmarks', 'connect', 'server-list', 'small-dialogs', 'tree'];

test('other windows ask for their own connection, not the main store', () => {
  const opened = ['routes.tsx', 'dialogs.ts'].map((file) => readFileSync(join(root, 'views', file), 'utf8')).join();
  const windows = new Set(Array.from(opened.matchAll(/import\('\.\/([\w-]+)\//g), ([, folder]) => folder));
  for (const folder of FOLLOW_ACTIVE) expect(windows.delete(folder), folder).toBe(true);
  const readers = [...windows].flatMap((folder) =>
    readdirSync(join(root, 'views', folder), { recursive: true, encoding: 'utf8' })
      .filter((file) => /\.tsx?$/.test(file) && !file.includes('.test.'))
      .map((file) => join('views', folder, file))
      .filter((file) => OF_CONNECTION.test(readFileSync(join(root, file), 'utf8'))),
  );
  expect(readers).toEqual([]);
});

test('every window that the program opens has its view', () => {
  const kinds = readFileSync('src/features/windows/kinds.cpp', 'utf8').matchAll(/^ {4}\{"([\w-]+)"/gm);
  const [routes, dialogs] = ['routes.tsx', 'dialogs.ts'].map((file) => readFileSync(join(root, 'views', file), 'utf8'));
  const views = [
    ...Array.from(routes.matchAll(/word: '([\w-]+)'/g), ([, word]) => word),
    ...Array.from(dialogs.matchAll(/^ {2}'?([\w-]+)'?: lazy/gm), ([, name]) => `dialog-${name}`),
    'url-preview', // a foreign page
  ];
  expect(Array.from(kinds, ([, label]) => label).sort()).toEqual(views.sort());
});
