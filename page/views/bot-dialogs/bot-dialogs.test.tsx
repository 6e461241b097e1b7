import { act, fireEvent, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import { closeWindow } from '../../bridge';
import { ConfirmHost } from '../../ui/confirm';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, client, homeTree, lateAnswer, tabs } from '../../testing/server';
import { fillIn, press, showInEnglish } from '../../testing/views';
import AddSongWindow from './AddSongWindow';
import ManageWindow from './ManageWindow';

const POWER = 'i_playlist_song_needed_add_power';
const settings = {
  botId: 'u-5',
  name: 'DJ',
  channelCommander: false,
  prioritySpeaker: false,
  replayMode: 1,
  maxPlaylistSize: 100,
  deletePlayed: false,
  notifySongChange: false,
};

beforeEach(() => {
  answerAsServer();
  // The bot is on the server that isn't active.
  backEnd.answer('connection:list', tabs('a'));
  backEnd.answer('bot:get-settings', settings);
  backEnd.answer('bot:get-permissions', ({ client }) => ({
    botId: 'u-5',
    general: { [POWER]: 25 },
    ...(client && { clientDatabaseId: Number(client), clientPermissions: {} }),
  }));
  backEnd.answer('bot:list-permission-clients', [42]);
  backEnd.answer('bot:playlist-list', [{ id: 3, title: 'Night', botDatabaseId: 9 }, { id: 4 }]);
  backEnd.answer('bot:playlist-info', { playlist_title: 'Night', playlist_description: 'Quiet' });
});

function open(view: JSX.Element, route: string, more = '') {
  location.hash = `dialog/${route}?botId=u-5&connectionId=b${more}`;
  showInEnglish(
    <>
      {view}
      <ConfirmHost />
    </>,
  );
}

test('an address is added once, and the window stays open when that fails', async () => {
  backEnd.answer('bot:add-song', () => Promise.reject(new Error('no such song')));
  open(<AddSongWindow />, 'bot-add-song');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'OK' }).disabled).toBe(true);
  await fillIn('Please enter the target song URL', ' https://a.example/b ');
  await press('OK');
  await screen.findByText('no such song');
  expect(backEnd.windowOperations).toEqual([]);
  backEnd.answer('bot:add-song', null);
  await press('OK');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect(backEnd.sent('bot:add-song')[1]).toEqual({ botId: 'u-5', connectionId: 'b', url: 'https://a.example/b' });
});

test("songs can be chosen among the files of the bot's channel, on its own server", async () => {
  backEnd.answer('connection:get-tree', homeTree(client(5, 'DJ')));
  open(<AddSongWindow />, 'bot-add-song');
  await press(/files/);
  await waitFor(() =>
    expect(backEnd.sent('app:open-channel-files-window')).toEqual([
      { channelId: 'ch-1', channelName: 'Lobby', pickAudioForBotId: 'u-5', connectionId: 'b' },
    ]),
  );
});

test('settings are sent one by one, and a blank name never', async () => {
  open(<ManageWindow />, 'bot-manage');
  const name = await screen.findByLabelText('Name');
  fireEvent.change(name, { target: { value: '  ' } });
  fireEvent.blur(name);
  // The hash that was set tells of itself only now, and opens the window anew.
  fireEvent.click(await screen.findByLabelText('Channel commander'));
  await fillIn('Replay mode', '3');
  await waitFor(() =>
    expect(backEnd.sent('bot:edit-settings')).toEqual([
      { botId: 'u-5', connectionId: 'b', channelCommander: true },
      { botId: 'u-5', connectionId: 'b', replayMode: 3 },
    ]),
  );
});

test('after a lost connection the settings show as the server has them', async () => {
  open(<ManageWindow />, 'bot-manage');
  await screen.findByLabelText('Name');
  const commander = () => screen.getByLabelText<HTMLInputElement>('Channel commander');
  await waitFor(() => {
    if (!commander().checked) fireEvent.click(commander());
    expect(commander().checked).toBe(true);
  });
  backEnd.answer('bot:get-settings', { ...settings });
  for (const state of ['reconnecting', 'connected'] as const)
    await act(async () => backEnd.emit('connection:on-connections-changed', tabs('a', ['a', 'b'], state)));
  await waitFor(() => expect(commander().checked).toBe(false));
});

test('a refusal that comes late takes nothing from the name that is being typed', async () => {
  const slow = lateAnswer();
  backEnd.answer('bot:edit-settings', () => slow.ask().then(() => Promise.reject(new Error('name in use'))));
  open(<ManageWindow />, 'bot-manage');
  await screen.findByLabelText('Name');
  await screen.findByLabelText('Channel commander');
  const type = (value: string) => {
    const name = screen.getByLabelText<HTMLInputElement>('Name');
    name.focus();
    fireEvent.change(name, { target: { value } });
    return name;
  };
  type('Ann').blur();
  const name = type('Bel');
  slow.give(null);
  await screen.findByText('name in use');
  expect([screen.getByLabelText('Name'), name.value, document.activeElement]).toEqual([name, 'Bel', name]);
  name.blur();
  await waitFor(() => expect(backEnd.sent('bot:edit-settings')).toMatchObject([{ name: 'Ann' }, { name: 'Bel' }]));
});

test('an emptied right is removed, an unchanged one is left alone', async () => {
  open(<ManageWindow />, 'bot-manage');
  await press('Permissions', 'tab');
  const cell = await screen.findByLabelText(`Required value: ${POWER}`);
  const commit = (value: string) => {
    fireEvent.change(cell, { target: { value } });
    fireEvent.blur(cell);
  };
  commit('1.5');
  commit('25');
  expect(backEnd.sent('bot:set-permission')).toEqual([]);
  commit('');
  await waitFor(() =>
    expect(backEnd.sent('bot:set-permission')).toEqual([
      { botId: 'u-5', connectionId: 'b', permission: POWER, value: null },
    ]),
  );
  await press('List clients');
  await press('#42');
  await screen.findByText('Client #42');
});

test('rights can be typed one after the other, however slow the server is', async () => {
  const slow = lateAnswer();
  backEnd.answer('bot:set-permission', ({ value }) =>
    slow.ask().then(() => (value === 75 ? Promise.reject(new Error('not allowed')) : null)),
  );
  open(<ManageWindow />, 'bot-manage');
  await press('Permissions', 'tab');
  const cells = await screen.findAllByLabelText<HTMLInputElement>(/^Required value/);
  for (const [at, value] of ['75', '60'].entries()) {
    expect(cells[at].disabled).toBe(false);
    fireEvent.change(cells[at], { target: { value } });
    fireEvent.blur(cells[at]);
  }
  slow.give(null);
  await waitFor(() => expect(backEnd.sent('bot:set-permission')).toMatchObject([{ value: 75 }, { value: 60 }]));
  await screen.findByText('not allowed');
});

test('what was typed last is sent before the window closes', async () => {
  const slow = lateAnswer();
  backEnd.answer('bot:set-permission', slow.ask);
  open(<ManageWindow />, 'bot-manage');
  await press('Permissions', 'tab');
  const cells = await screen.findAllByLabelText<HTMLInputElement>(/^Required value/);
  for (const [at, value] of ['75', '60'].entries()) {
    cells[at].focus();
    fireEvent.change(cells[at], { target: { value } });
  }
  const closing = closeWindow();
  await waitFor(() => expect(backEnd.sent('bot:set-permission')).toMatchObject([{ value: 75 }]));
  expect(backEnd.windowOperations).toEqual([]);
  await act(async () => slow.give(null));
  await closing;
  expect(backEnd.windowOperations).toEqual(['close']);
  expect(backEnd.sent('bot:set-permission')).toMatchObject([{ value: 75 }, { value: 60 }]);
});

test('Escape gives up a right that is being typed, and only the next one closes the window', async () => {
  open(<ManageWindow />, 'bot-manage');
  await press('Permissions', 'tab');
  const cell = await screen.findByLabelText<HTMLInputElement>(`Required value: ${POWER}`);
  cell.focus();
  fireEvent.change(cell, { target: { value: '75' } });
  fireEvent.keyDown(cell, { key: 'Escape' });
  expect(cell.value).toBe('25');
  expect(backEnd.windowOperations).toEqual([]);
  fireEvent.keyDown(cell, { key: 'Escape' });
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect(backEnd.sent('bot:set-permission')).toEqual([]);
});

test("a playlist's rights are also found by a client's unique id", async () => {
  backEnd.answer('bot:playlist-permissions', ({ clientDatabaseId }) => ({
    general: {},
    ...(clientDatabaseId && { client: {} }),
  }));
  backEnd.answer('permissions:resolve-client-database-id', { clientDatabaseId: 42 });
  open(<ManageWindow />, 'bot-manage');
  await press('Playlists', 'tab');
  await press('Permissions', 'radio');
  await fillIn('Client', 'kim+=');
  await press('Search');
  await screen.findByText('Client #42');
});

test('a playlist of the bot is renamed, which leaves its description alone, and deleted after a question', async () => {
  backEnd.answer('bot:playlist-list', [{ id: 4 }, { id: 3, title: 'Night', botDatabaseId: 9 }]);
  backEnd.answer('bot:playlist-info', () => Promise.reject(new Error('refused')));
  open(<ManageWindow />, 'bot-manage', '&botDatabaseId=9');
  await press('Playlists', 'tab');
  await screen.findByText('refused');
  await fillIn('Title', 'Day');
  await press('Save');
  await waitFor(() =>
    expect(backEnd.sent('bot:playlist-edit')).toEqual([
      { connectionId: 'b', playlistId: 3, seen: 'Night', title: 'Day' },
    ]),
  );
  await press('Delete');
  await screen.findByRole('alertdialog', { name: 'Night' });
  fireEvent.click((await screen.findAllByRole('button', { name: 'Delete' })).at(-1)!);
  await waitFor(() =>
    expect(backEnd.sent('bot:playlist-delete')).toEqual([{ connectionId: 'b', playlistId: 3, seen: 'Night' }]),
  );
});
