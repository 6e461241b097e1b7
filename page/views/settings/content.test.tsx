import { readdirSync, readFileSync } from 'node:fs';
import { act, screen, waitFor, within } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { lateAnswer } from '../../testing/server';
import { press, showInEnglish } from '../../testing/views';
import SettingsWindow from './SettingsWindow';

const PACK = { id: 'imported-bells', name: 'Bells', catalogId: '7', files: { 'sound.test': 'ding.wav' } };
const NIGHT = { id: 'theme-night', name: 'Night', version: '2' };

function open(page: string) {
  history.replaceState(null, '', `#settings?page=${page}`);
  backEnd.answer('soundpack:list-imported', [PACK]);
  backEnd.answer('theme:list', [NIGHT]);
  backEnd.answer('theme:get-active', { id: '', css: '' });
  return showInEnglish(<SettingsWindow />);
}

const played = () => backEnd.sent('voice:play-local-sound').map((sound: any) => sound.file);

test('a chosen sound pack is stored, told and heard, and a closed file dialog is no failure', async () => {
  open('sounds');
  await screen.findByRole('option', { name: 'Bells ★' });
  const select = screen.getByLabelText<HTMLSelectElement>('Active sound pack');
  select.value = PACK.id;
  select.dispatchEvent(new Event('change', { bubbles: true }));
  await waitFor(() => expect(played()).toEqual(['ding.wav']));
  expect(backEnd.sent('soundpack:set-active').at(-1)).toBe(PACK.id);

  backEnd.answer('soundpack:import', () => Promise.reject(new Error('Import abgebrochen')));
  await press('Import TS3 / ZIP…');
  expect(screen.queryByRole('alert')).toBeNull();
  backEnd.answer('soundpack:import', () => Promise.reject(new Error('Pfad nicht gefunden')));
  await press('Import TS3 / ZIP…');
  expect((await screen.findByRole('alert')).textContent).toBe('Pfad nicht gefunden');
});

test('the catalog shows what is installed, and downloads the rest', async () => {
  const item = (catalogId: string, type: string, name: string, sizeBytes = 0) =>
    ({ catalogId, type, name, sizeBytes, downloadUrl: `http://catalog/${catalogId}.zip` }) as const;
  backEnd.answer('soundpack:list-available', [
    item('7', 'soundpack', 'Renamed'),
    item('8', 'theme', ' night '),
    item('9', 'soundpack', 'New', 1536),
  ]);
  open('extensions');
  await press('Browse online', 'tab');
  const rows = await screen.findAllByRole('listitem');
  expect(rows.map((row) => row.textContent)).toEqual([
    'RenamedSound packInstalled',
    ' night ThemeInstalled',
    'NewSound pack · 1.5 KBDownload',
  ]);
  const pack = lateAnswer();
  backEnd.answer('soundpack:download', pack.ask);
  await press('Download');
  await press('Chat');
  await press('Extensions');
  await press('Browse online', 'tab');
  expect((await screen.findByText<HTMLButtonElement>('Loading…')).disabled).toBe(true);
  pack.give(PACK);
  await waitFor(() => expect(backEnd.sent('soundpack:set-active').at(-1)).toBe(PACK.id));
  expect(backEnd.sent('soundpack:download')).toMatchObject([{ catalogId: '9', downloadUrl: 'http://catalog/9.zip' }]);
});

test('a theme is switched on and off', async () => {
  open('extensions');
  const row = (await screen.findByText('Night', { selector: 'span' })).closest('li')!;
  expect(row.textContent).toContain('Theme · v2');
  within(row).getByText('Activate').click();
  await waitFor(() => expect(backEnd.sent('theme:set-active')).toEqual([NIGHT.id]));
  backEnd.answer('theme:get-active', { id: NIGHT.id, css: '' });
  backEnd.emit('theme:on-active-changed', { id: NIGHT.id, css: '' });
  await waitFor(() => expect(within(row).getByText('Deactivate')).toBeTruthy());

  await press('Refresh');
  await waitFor(() => expect(backEnd.sent('theme:set-active')).toEqual([NIGHT.id, NIGHT.id]));
});

test('the template of themes has the values of the page, and each of its tokens is used', () => {
  const [template] = readFileSync('resources/theme-template/theme.css', 'utf8').split('/* Example');
  const [dark] = readFileSync('page/styles/tokens.css', 'utf8').split(":root[data-theme='light']");
  const tokens = (css: string) =>
    Object.fromEntries([...css.matchAll(/^\s*(--[\w-]+): (.+?);/gm)].map((found) => found.slice(1)));
  const own = tokens(template);
  expect(Object.keys(own)).toHaveLength(39);
  expect(tokens(dark)).toMatchObject(own);
  const sheets = readdirSync('page', { recursive: true, encoding: 'utf8' }).filter((name) =>
    /(?<!tokens)\.css$/.test(name),
  );
  const rules = sheets.map((name) => readFileSync(`page/${name}`, 'utf8')).join();
  expect(
    Object.keys(own).filter((token) => !new RegExp(`var\\(--(installed-)?${token.slice(2)}[),]`).test(rules)),
  ).toEqual([]);
});

test('each class that the template of themes names is one of the page', () => {
  const template = ['theme.css', 'README.txt'].map((name) => readFileSync(`resources/theme-template/${name}`, 'utf8'));
  const named = new Set(
    [...template.join().matchAll(/(?<=[\s(>])\.([a-z][a-z-]*[a-z])(?![-\w])/g)].map((found) => found[1]),
  );
  expect(named).toContain('player-deck');
  const sources = readdirSync('page', { recursive: true, encoding: 'utf8' })
    .filter((name) => /(?<!test)\.(tsx|css)$/.test(name))
    .map((name) => readFileSync(`page/${name}`, 'utf8'))
    .join();
  expect([...named].filter((name) => !new RegExp(`[\\s'"\`.]${name}(?![\\w-])`).test(sources))).toEqual([]);
});

test('plugins are installed from a chosen folder, and switched on', async () => {
  const board = {
    id: 'board',
    name: 'Talk board',
    version: '1',
    description: 'Counts',
    permissions: [],
    entry: 'a.js',
  };
  const listed = (enabled: boolean, running = enabled) => [
    { ...board, enabled, running, canOpenUi: enabled, path: '/p' },
  ];
  open('extensions');
  backEnd.answer('app:show-open-dialog', null);
  await press('Install folder…');
  backEnd.answer('app:show-open-dialog', '/home/board');
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Install folder…' }).disabled).toBe(false),
  );
  await press('Install folder…');
  await waitFor(() => expect(backEnd.sent('plugins:install')).toEqual(['/home/board']));
  backEnd.emit('plugins:on-changed', listed(false));
  const row = (await screen.findByText('Talk board', { selector: 'span' })).closest('li')!;
  expect(row.textContent).toContain('Plugin · v1 · Counts');
  backEnd.answer('plugins:enable', () => Promise.reject(new Error('Plugin board has no activate()')));
  within(row).getByText('Activate').click();
  expect((await screen.findByRole('alert')).textContent).toBe('Plugin board has no activate()');
  backEnd.emit('plugins:on-changed', listed(true, false));
  await within(row).findByText('not running');
  backEnd.emit('plugins:on-changed', listed(true));
  await waitFor(() => expect(within(row).queryByText('not running')).toBeNull());
  const stop = within(row).getByText<HTMLButtonElement>('Deactivate');

  // What takes long doesn't keep the user from the others for ever.
  backEnd.answer('plugins:disable', () => new Promise(() => {}));
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  act(() => stop.click());
  expect(stop.disabled).toBe(true);
  await act(() => vi.advanceTimersByTimeAsync(3000));
  expect(stop.disabled).toBe(false);
});
