// Opens every window and dialog while connected, and looks at each window light, at its least size.
// YORN_WINDOWS='^settings' opens only those whose names match, and looks at them dark as well, as they open.
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { deskFor, root, until } from './driver.mjs';
import { lookAt } from './looks.mjs';
import { windowsOn } from './screen.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

const wanted = new RegExp(process.env.YORN_WINDOWS ?? '');
const size = (width, height) => ({ width: Number(width), height: Number(height) });
const source = readFileSync(join(root, 'src/features/windows/kinds.cpp'), 'utf8');
const KINDS = Object.fromEntries(
  Array.from(
    source.matchAll(/\{"([\w-]+)", "#\w+", "[^"]*", \{(\d+), (\d+)\}, \{(\d+), (\d+)\}\}/g),
    ([, label, ...sizes]) => [label, { usual: size(...sizes.slice(0, 2)), least: size(...sizes.slice(2)) }],
  ),
);

assert.equal(Object.keys(KINDS).length, source.match(/^ +\{"/gm).length);

const SETTINGS = ['forum', 'application', 'language', 'notifications', 'keymap', 'extensions'];
const AUDIBLE_SETTINGS = ['chat', 'messages', 'whisper', 'microphone', 'speaker', 'sounds'];
const TABS = ['groups-server', 'groups-channel', 'client', 'channel', 'client-channel'];

/** By label: what opens it, and with what. One that needs nothing is not listed. */
function openings({ connectionId, bot, jonas }) {
  const about = { name: 'Jonas', db: jonas.databaseId, uid: jonas.uniqueId, cid: 1, connectionId };
  return {
    'dialog-admin-tool': [
      ...['inbox', 'serverLog', 'complaints', 'tempPasswords'].map((mode) => ({ mode })),
      ...['complaintForm', 'offlineMessageForm', 'permissionOverview'].map((mode) => ({ mode, ...about })),
    ],
    'dialog-bot-add-song': [{ botId: bot, connectionId }],
    'dialog-bot-manage': [{ botId: bot, connectionId }],
    'dialog-client-connection-info': [{ clientId: jonas.clientId, nickname: 'Jonas' }],
    'permission-editor': TABS.map((tab) => ({ tab, channelId: 1, clientId: jonas.clientId })),
    'permission-group-create': [{ target: 'server' }],
    'permission-group-rename': [{ target: 'server', groupId: 7, name: 'Normal' }],
    'server-group-assignment': [{ clientId: jonas.clientId, nickname: 'Jonas' }],
    'channel-edit': [{ mode: 'create' }, { mode: 'edit', channelId: 'ch-1', name: 'Lobby' }],
    'channel-description': [{ channelId: 'ch-1', name: 'Lobby', initialDescription: '[b]Everybody[/b]' }],
    'channel-files': [{ channelId: 'ch-1', channelName: 'Lobby' }],
    'poke-received': [{ invokerName: 'Jonas', message: 'Are you there?' }],
    settings: [...SETTINGS, ...AUDIBLE_SETTINGS].map((page) => ({ page })),
  };
}

/** Dialogs of the main window: through its menu bar, or through the menu of a row. */
const IN_MAIN_WINDOW = [
  { menu: 'Self', entry: 'Change nickname' },
  { menu: 'Self', entry: 'Request talk power' },
  { menu: 'Self', entry: 'Echo test' },
  { menu: 'Self', entry: 'Whisper lists' },
  { row: 'Jonas', entries: ['Poke'] },
  { row: 'Jonas', entries: ['Change description'] },
  { row: 'Jonas', entries: ['Moderation', 'Kick from channel'] },
  { row: 'Jonas', entries: ['Moderation', 'Kick from server'] },
  { row: 'Jonas', entries: ['Moderation', 'Ban'] },
  { row: 'Jonas', entries: ['Audio', 'Volume'] },
  { row: 'Jonas', entries: ['Audio', 'Playback latency'] },
  { row: 'Back room', entries: ['Join channel'] },
  { row: 'Games', entries: ['Delete channel'] },
  { menu: 'Connections', entry: 'Quit' },
];

test('every window and dialog has something to show', async (t) => {
  const server = await standInFor(t, { demo: true });
  const user = await User.start(await deskFor(t), 'Visitor');
  const { program, desk } = user;
  await user.connect(server);
  await program.sees('DJ Tide', '.tree-row');

  const [main] = windowsOn(desk);
  const others = () => windowsOn(desk).filter(({ id }) => id !== main.id);
  t.beforeEach(async () => {
    for (const { id } of others()) desk.run('wmctrl', '-ic', id);
    await until(() => others().length === 0, 'the other windows to close');
    await program.window('');
  });

  const [jonas] = await server.clients('Jonas');
  const [bot] = await server.clients('DJ Tide');
  const connectionId = (await program.invoke('connection:list')).activeConnectionId;
  const asked = openings({
    connectionId,
    bot: `u-${bot.id}`,
    jonas: {
      clientId: jonas.id,
      databaseId: jonas.properties.client_database_id,
      uniqueId: jonas.properties.client_unique_identifier,
    },
  });

  for (const [label, sizes] of Object.entries(KINDS)) {
    if (label === 'url-preview') continue; // a foreign page
    for (const payload of asked[label] ?? [null]) {
      const view = label.startsWith('dialog-') && label.slice('dialog-'.length);
      const kind = payload?.mode ?? payload?.tab ?? payload?.page;
      const name = [label.replace(/^dialog-/, ''), kind].filter(Boolean).join('-');
      await t.test(name, { skip: !wanted.test(name) }, async () => {
        if (view) await program.invoke('app:open-dialog-window', { view, params: payload ?? {} });
        else await program.invoke(`app:open-${label}-window`, payload);
        await program.window(view ? `dialog/${view}` : label);
        await lookAt(program, `window-${name}`, label === 'poke-received' || label === 'connect' ? undefined : sizes);
      });
    }
  }

  await program.window('');
  await t.test('the main window', { skip: !wanted.test('main') }, async () => {
    await program.click('.side-panel-switch > :nth-child(2) [role=tab]'); // the chat, in whatever language
    await lookAt(program, 'main');
  });
  for (const { menu, entry, row, entries } of IN_MAIN_WINDOW) {
    const name = entry ?? entries.at(-1);
    await t.test(name, { skip: !wanted.test(name) }, async () => {
      await program.invoke('app:sync-application-language', { language: 'en' });
      if (row) await user.choose(row, ...entries);
      else {
        await program.click('[role=menubar] [role=menuitem]', menu);
        await program.click('.oyn-menu-item', entry);
      }
      await program.find('.modal');
      await lookAt(program, `dialog-${name.toLowerCase().replace(/\W+/g, '-')}`);
      await program.click('.modal .modal-close');
      await program.waitFor(() => !document.querySelector('.modal'));
    });
  }

  await t.test('no page has reported an error', async () => {
    const logs = join(program.data, 'logs');
    const lines = readdirSync(logs).flatMap((file) => readFileSync(join(logs, file), 'utf8').split('\n'));
    assert.match(lines[0], /Orvane Yorn client log/);
    assert.deepEqual(
      lines.filter((line) => line.includes('[ui]')),
      [],
    );
  });
});
