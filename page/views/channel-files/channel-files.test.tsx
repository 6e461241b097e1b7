import { act, cleanup, fireEvent, screen, waitFor, within } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import { closeWindow } from '../../bridge';
import type { ChannelFileEntry } from '../../contract';
import { ConfirmHost } from '../../ui/confirm';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, lateAnswer } from '../../testing/server';
import { mainStore } from '../../store';
import { fillIn, press, showInEnglish } from '../../testing/views';
import { TextPromptHost } from '../window/TextPromptHost';
import ChannelFilesWindow from './ChannelFilesWindow';
import {
  cleanEntries,
  insideFolder,
  localPath,
  parentFolder,
  safeLocalName,
  selectAt,
  shownEntries,
  timeText,
  typedFolder,
  validName,
} from './entries';

const file = (name: string, more: Partial<ChannelFileEntry> = {}): ChannelFileEntry => ({
  name,
  type: 'file',
  size: 1,
  path: '/',
  ...more,
});
const namesOf = (entries: { name: string }[]) => entries.map(({ name }) => name);

let stored: Record<string, ChannelFileEntry[]>;

function show(query = '') {
  location.hash = `channel-files?channelId=ch-1&channelName=Lobby&connectionId=a${query}`;
  showInEnglish(
    <>
      <ChannelFilesWindow />
      <ConfirmHost />
      <TextPromptHost />
    </>,
  );
}

async function open(query = '') {
  show(query);
  await screen.findAllByRole('option', { name: /song/ });
}

const entry = (name: RegExp | string) => screen.getByRole('option', { name });
const selected = () =>
  [...screen.getByRole('listbox').querySelectorAll('[aria-selected=true]')].map((it) => it.textContent);

beforeEach(() => {
  stored = {
    '/': [file('song.mp3'), file('notes.txt'), file('docs', { type: 'directory' })],
    '/docs': [file('song2.ogg', { path: '/docs' })],
  };
  answerAsServer();
  backEnd.answer('connection:list-channel-files', ({ path }) => stored[path]);
  backEnd.answer('app:get-path', '/home/me/Downloads');
});

test('entries, paths and names come out as people read them', () => {
  const entries = cleanEntries([
    file('b\u200B'),
    file('b'),
    file('\uFEFF'),
    file('👩🏽‍💻\u200D'),
    file('Ä.ZIP'),
    file('photo\u202Egpj.exe'),
    file('z', { type: 'directory' }),
  ]);
  expect(entries.map(({ name, shownName, kind }) => [name, shownName, kind])).toEqual([
    ['b\u200B', 'b', 'file'],
    ['👩🏽‍💻\u200D', '👩🏽‍💻', 'file'],
    ['Ä.ZIP', 'Ä.ZIP', 'archive'],
    ['photo\u202Egpj.exe', 'photogpj.exe', 'file'],
    ['z', 'z', 'folder'],
  ]);
  expect(namesOf(shownEntries(entries, '', false, 'de'))).toEqual([
    'z',
    '👩🏽‍💻\u200D',
    'Ä.ZIP',
    'b\u200B',
    'photo\u202Egpj.exe',
  ]);
  expect(['docs//old/', '  ', '/'].map(typedFolder)).toEqual(['/docs/old', '/', '/']);
  expect(insideFolder('/', 'Music ')).toBe('/Music ');
  expect(['/a/b', '/a', '/'].map(parentFolder)).toEqual(['/a', '/', '/']);
  expect([' /a\\b ', '..', ' / '].map(validName)).toEqual(['ab', '', '']);
  expect(['../../.bashrc', 'a\\b', '..'].map(safeLocalName)).toEqual(['.bashrc', 'b', 'download']);
  expect([localPath('/home/me', 'a'), localPath('', 'a')]).toEqual(['/home/me/a', 'a']);
  expect(timeText(new Date(2026, 0, 2, 3, 4).getTime() / 1000)).toBe('02.01.2026 03:04');

  const five = cleanEntries(['1', '2', '3', '4', '5'].map((name) => file(name)));
  let selection = selectAt({ names: new Set() }, five, '3', {});
  selection = selectAt(selection, five, '1', { range: true });
  expect([...selection.names]).toEqual(['1', '2', '3']);
  selection = selectAt(selection, five, '2', { toggle: true });
  expect([...selection.names]).toEqual(['1', '3']);
});

test('a folder is entered and steered by keys, its file is downloaded, and the save dialog begins where the last one ended', async () => {
  backEnd.answer('app:show-download-dialog', ({ defaultPath }) => ({
    destinationPath: defaultPath.replace('Downloads', 'Music'),
    replaces: true,
  }));
  await open();
  fireEvent.doubleClick(entry('docs'));
  const song = await screen.findByRole('option', { name: 'song2.ogg' });
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('listbox')));
  fireEvent.doubleClick(song);
  await screen.findByText('“song2.ogg” downloaded');
  fireEvent.doubleClick(entry('song2.ogg'));
  await waitFor(() => expect(backEnd.sent('connection:download-channel-file')).toHaveLength(2));
  const place = { connectionId: 'a', channelId: 'ch-1', path: '/docs', name: 'song2.ogg' };
  expect(backEnd.sent('connection:download-channel-file')[0]).toEqual({
    ...place,
    destinationPath: '/home/me/Music/song2.ogg',
    replaces: true,
  });
  expect(backEnd.sent('app:show-download-dialog')[1]).toMatchObject({ defaultPath: '/home/me/Music/song2.ogg' });
});

test('several files go into one folder, and none takes the place of what is there', async () => {
  backEnd.answer('app:show-open-dialog', '/home/me');
  await open();
  fireEvent.click(entry('song.mp3'));
  fireEvent.click(entry('notes.txt'), { ctrlKey: true });
  await press('Download');
  await screen.findByText('2 files downloaded');
  expect(backEnd.sent('connection:download-channel-file')).toMatchObject([
    { name: 'notes.txt', destinationPath: '/home/me/notes.txt', replaces: false },
    { name: 'song.mp3', destinationPath: '/home/me/song.mp3', replaces: false },
  ]);

  backEnd.answer('connection:download-channel-file', ({ name }) => {
    if (name === 'notes.txt') throw new Error('not connected');
    return null;
  });
  await press('Download');
  await screen.findByText('“notes.txt” was not downloaded: not connected');
  expect(selected()).toEqual(['notes.txt']);
});

test('a file is opened right after its folder, though the web view goes on counting the clicks', async () => {
  await open();
  fireEvent.doubleClick(entry('docs'));
  const song = await screen.findByRole('option', { name: 'song2.ogg' });
  fireEvent.click(song, { detail: 3 });
  expect(backEnd.sent('app:show-download-dialog')).toEqual([]);
  fireEvent.click(song, { detail: 4 });
  await waitFor(() => expect(backEnd.sent('app:show-download-dialog')).toHaveLength(1));
});

test('a channel with a password asks for it until it fits, and uses it for what follows', async () => {
  backEnd.answer('connection:list-channel-files', ({ path, password }) => {
    if (password !== 'sesame') throw Object.assign(new Error('invalid channel password'), { id: 781 });
    return stored[path];
  });
  show();
  for (const password of ['wrong', 'sesame']) {
    await fillIn('Enter the password for "Lobby".', password);
    await press('OK');
  }
  fireEvent.click(await screen.findByRole('option', { name: 'notes.txt' }));
  fireEvent.keyDown(document.body, { key: 'Delete' });
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete' }));
  await waitFor(() =>
    expect(backEnd.sent('connection:delete-channel-file')).toMatchObject([{ name: 'notes.txt', password: 'sesame' }]),
  );
});

test('whoever deletes a folder reads that its contents go too', async () => {
  await open();
  fireEvent.click(entry('docs'));
  fireEvent.keyDown(document.body, { key: 'Delete' });
  await screen.findByText('Delete the folder “docs” and everything in it from the server?');
});

test('a question about a file ends when the window turns to another channel', async () => {
  await open();
  fireEvent.click(entry('notes.txt'));
  fireEvent.keyDown(document.body, { key: 'Delete' });
  await screen.findByRole('alertdialog');
  location.hash = 'channel-files?channelId=ch-2&channelName=Games&connectionId=a';
  await act(async () => void window.dispatchEvent(new HashChangeEvent('hashchange')));
  expect(screen.queryByRole('alertdialog')).toBeNull();
});

test('renaming keeps the field for a bad name, commits once, and Escape leaves the name', async () => {
  await open();
  fireEvent.click(entry('song.mp3'));
  fireEvent.keyDown(document.body, { key: 'F2' });
  const field = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Rename' });
  expect(field().value.slice(0, field().selectionEnd!)).toBe('song');
  fireEvent.change(field(), { target: { value: '..' } });
  fireEvent.keyDown(field(), { key: 'Enter' });
  await screen.findByText('That is not a valid name');
  fireEvent.change(field(), { target: { value: 'new.mp3' } });
  fireEvent.keyDown(field(), { key: 'Enter' });
  fireEvent.blur(field());
  await waitFor(() => expect(screen.queryByRole('textbox', { name: 'Rename' })).toBeNull());
  expect(backEnd.sent('connection:rename-channel-file')).toEqual([
    { connectionId: 'a', channelId: 'ch-1', path: '/', name: 'song.mp3', newName: 'new.mp3' },
  ]);

  fireEvent.click(entry('notes.txt'));
  fireEvent.keyDown(document.body, { key: 'F2' });
  fireEvent.change(field(), { target: { value: 'other' } });
  fireEvent.keyDown(field(), { key: 'Escape' });
  await waitFor(() => expect(screen.queryByRole('textbox', { name: 'Rename' })).toBeNull());
  expect(backEnd.sent('connection:rename-channel-file')).toHaveLength(1);
});

test('one failure among several is told, and the others are deleted', async () => {
  backEnd.answer('connection:delete-channel-file', ({ name }) => {
    if (name === 'notes.txt') throw new Error('in use');
    stored['/'] = stored['/'].filter((it) => it.name !== name);
    return null;
  });
  await open();
  screen.getByRole('listbox').focus();
  fireEvent.keyDown(document.activeElement!, { key: 'a', ctrlKey: true });
  expect(selected()).toHaveLength(3);
  fireEvent.keyDown(document.activeElement!, { key: 'Delete' });
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete' }));
  await screen.findByText('“notes.txt” was not deleted: in use');
  await waitFor(() => expect(selected()).toEqual(['notes.txt']));
});

test('the window asks before it leaves with files undone', async () => {
  const added = lateAnswer();
  backEnd.answer('bot:add-file-song', added.ask);
  await open('&pickAudioForBotId=b-5');
  fireEvent.doubleClick(entry('song.mp3'));
  for (const name of ['Cancel', 'Close window']) {
    act(() => void closeWindow());
    expect(backEnd.windowOperations).toEqual([]);
    await press(name);
  }
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  await act(async () => added.give(null));
});

test('dropped files go up under their own names, empty ones stay here', async () => {
  await open();
  const dropped = [new File(['Hi'], 'hi.txt'), new File([], 'empty')].map((it) =>
    Object.assign(it, { arrayBuffer: async () => new TextEncoder().encode('Hi').buffer }),
  );
  fireEvent.drop(screen.getByRole('listbox'), { dataTransfer: { files: dropped, types: ['Files'] } });
  await screen.findByText('“hi.txt” uploaded');
  expect(backEnd.sent('connection:upload-channel-file')).toEqual([
    { connectionId: 'a', channelId: 'ch-1', path: '/', name: 'hi.txt', data: { __bytes: [72, 105] }, replaces: false },
  ]);
});

test('for a music bot only folders and songs show, and Enter adds the chosen ones', async () => {
  await open('&pickAudioForBotId=b-5');
  expect(screen.queryByRole('option', { name: 'notes.txt' })).toBeNull();
  expect(screen.queryByRole('button', { name: 'Delete' })).toBeNull();
  fireEvent.click(entry('song.mp3'));
  fireEvent.keyDown(document.body, { key: 'Enter' });
  await screen.findByText('“song.mp3” added to the playlist');
  expect(backEnd.sent('bot:add-file-song')).toMatchObject([
    { botId: 'b-5', channelId: 'ch-1', path: '/', name: 'song.mp3' },
  ]);
});

const TRANSFER = {
  ...{ connectionId: 'a', id: 1, direction: 'upload', path: '/', name: 'big', status: 'running' },
  ...{ percent: 50, bytesTransferred: 1024, totalBytes: 2048 },
};

test("a transfer of this server shows its progress, another server's doesn't", async () => {
  await open();
  const tell = (more: object) =>
    act(() => backEnd.emit('connection:on-file-transfer-progress', { ...TRANSFER, ...more }));
  tell({ connectionId: 'b' });
  expect(screen.queryByRole('progressbar')).toBeNull();
  tell({});
  expect(screen.getByText('50% · 1.00 KiB / 2.00 KiB')).toBeTruthy();
  tell({ status: 'error', error: 'disk full' });
  expect(screen.getByText('disk full')).toBeTruthy();
});

test('what is done to several files shows how far it is', async () => {
  const answers = ['docs', 'notes.txt', 'song.mp3'].map((name) => ({ name, ...lateAnswer() }));
  backEnd.answer('connection:delete-channel-file', ({ name }) => answers.find((it) => it.name === name)!.ask());
  await open();
  fireEvent.keyDown(document.body, { key: 'a', ctrlKey: true });
  fireEvent.keyDown(document.body, { key: 'Delete' });
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete' }));
  for (const [at, { name, give }] of answers.entries()) {
    const bar = await screen.findByRole<HTMLProgressElement>('progressbar', { name });
    expect([bar.position * 3, bar.parentElement!.textContent]).toEqual([at, `Delete: ${name}${at + 1}/3`]);
    // Somebody else's transfer, or the file before's, says nothing of this one.
    act(() => backEnd.emit('connection:on-file-transfer-progress', { ...TRANSFER, name: 'else', status: 'finished' }));
    expect(bar.position * 3).toBe(at);
    await act(async () => give(null));
  }
  await screen.findByText('3 entries deleted');
  expect(screen.queryByRole('progressbar')).toBeNull();
});

test('the channel is changed by opening the window on another one', async () => {
  await open();
  await waitFor(() => expect(screen.getByLabelText('Channel').children).toHaveLength(2));
  await fillIn('Channel', 'ch-2');
  await waitFor(() =>
    expect(backEnd.sent('app:open-channel-files-window')).toEqual([
      { channelId: 'ch-2', channelName: 'Vault', connectionId: 'a' },
    ]),
  );
  await press('Refresh');
});

const refusal = (message: string, id: number) => () => {
  throw Object.assign(new Error(message), { id });
};

test('one question is asked for all files that are there, and another for those that come meanwhile', async () => {
  const late = ['late.txt', 'later.txt'];
  backEnd.answer('connection:upload-channel-file', (request) => {
    const { name, replaces } = request as { name: string; replaces: boolean };
    if (late.includes(name) && !replaces) refusal('file already exists', 2050)();
    if (name.startsWith('bad')) refusal('disk full', 99)();
    return null;
  });
  await open();
  const names = ['notes.txt', 'new.txt', ...late, 'bad1', 'song.mp3', 'bad2'];
  const bytes = { arrayBuffer: async () => new TextEncoder().encode('Hi').buffer };
  const files = names.map((name) => Object.assign(new File(['Hi'], name), bytes));
  const sent = () =>
    backEnd
      .sent('connection:upload-channel-file')
      .map((request) => request as { name: string; replaces: boolean })
      .map(({ name, replaces }) => `${name}${replaces ? '!' : ''}`);
  fireEvent.drop(screen.getByRole('listbox'), { dataTransfer: { files, types: ['Files'] } });

  await screen.findByText('already in this folder (2): notes.txt, song.mp3.', { exact: false });
  await waitFor(() => expect(sent()).toEqual(['new.txt', ...late, 'bad1', 'bad2']));
  await press('Replace');
  await screen.findByText('already in this folder (2): late.txt, later.txt.', { exact: false });
  await press('Cancel');
  await screen.findByText('3 files uploaded');
  await screen.findByText('Not done (2): bad1, bad2. disk full', { exact: false });
  await screen.findByText('Not done (2): late.txt, later.txt. What was already on the server was kept.', {
    exact: false,
  });
  expect(sent().slice(5)).toEqual(['notes.txt!', 'song.mp3!']);
});

test('what was left out is told by name, also when the window has gone on to another channel', async () => {
  const answer = lateAnswer();
  backEnd.answer('connection:upload-channel-file', ({ name }) => (name === 'first' ? answer.ask() : null));
  await open();
  const bytes = { arrayBuffer: async () => new TextEncoder().encode('Hi').buffer };
  const files = ['first', 'notes.txt'].map((name) => Object.assign(new File(['Hi'], name), bytes));
  fireEvent.drop(screen.getByRole('listbox'), { dataTransfer: { files, types: ['Files'] } });
  await screen.findByRole('alertdialog');
  cleanup();
  show('&channelName=Games');
  await act(async () => answer.give(null));
  await waitFor(() => expect(mainStore().eventLog[0]?.text).toMatch(/Lobby.* — .*notes\.txt/));
});

test('where one may store files but not look, nothing is replaced and the success shows', async () => {
  await open();
  backEnd.answer('connection:list-channel-files', refusal('no permission', 2568));
  const bytes = { arrayBuffer: async () => new TextEncoder().encode('Hi').buffer };
  const files = [Object.assign(new File(['Hi'], 'notes.txt'), bytes)];
  fireEvent.drop(screen.getByRole('listbox'), { dataTransfer: { files, types: ['Files'] } });
  await screen.findByText('“notes.txt” uploaded');
  expect(backEnd.sent('connection:upload-channel-file')).toMatchObject([{ replaces: false }]);
  expect(screen.queryByText('no permission')).toBeNull();
});

test('the chosen view stays for other channels', async () => {
  await open();
  await press('List');
  await screen.findByText('Modified');
  cleanup();
  show();
  await screen.findByText('Modified');
});
