// The windows that edit a server, whisper and place voices in a room, each opened and used.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deskFor, Program, until } from './driver.mjs';
import { lookAt, open, openDialog } from './looks.mjs';
import { SoundCard } from './soundCard.mjs';
import { standInFor } from './standin.mjs';

async function connected(desk, server, nickname, options) {
  const program = await Program.start(desk, options);
  await program.store('orvane.seasonal.override', 'none');
  await program.invoke('connection:connect', { address: server.address, nickname });
  await program.sees(nickname, '.tree-row');
  return program;
}

test('the editors of a server send what was changed', async (t) => {
  const server = await standInFor(t, { demo: true });
  const program = await connected(await deskFor(t), server, 'Visitor');

  await t.test('a channel is edited with the keyboard, and only its topic is sent', async () => {
    await open(program, 'channel-edit', 'app:open-channel-edit-window', { mode: 'edit', channelId: 'ch-1' });
    await program.waitFor(() => document.querySelector('[name=topic]')?.value);
    await program.retype('[name=topic]', 'News');
    await program.click('button:enabled', 'Apply');
    const line = await server.hears(/^channeledit /);
    assert.match(line, /^channeledit cid=1 channel_topic=News return_code=\S+$/);
  });

  await t.test('a change reaches a busy server although its window is closed before', async () => {
    const lines = async () =>
      (await server.heard()).filter((line) => line.startsWith('channeledit cid=1 channel_topic=Late'));
    await server.refuse('channeledit', 524, 'client is flooding');
    await program.retype('[name=topic]', 'Late');
    await program.click('button:enabled', 'OK');
    await until(async () => (await lines()).length > 0, 'the first try');
    // Not by WebDriver, which waits for the hidden page.
    await program.run(() => void setTimeout(() => document.querySelector('.is-close').click()));
    await until(() => !/Edit channel/.test(program.desk.run('wmctrl', '-l')), 'the window to close');
    const before = (await lines()).length;
    await server.refuse('channeledit');
    await until(async () => (await lines()).length > before, 'the next try');
  });

  await t.test("the server's name is changed, and a window of another tab goes with its connection", async () => {
    await open(program, 'server-edit', 'app:open-server-edit-window');
    await program.find('[name=name]');
    await program.type('[name=name]', ' II');
    await program.click('button:enabled', 'Apply');
    assert.match(await server.hears(/^serveredit /), /^serveredit virtualserver_name=\S+\\sII return_code=\S+$/);
    await program.window('');
    await program.invoke('connection:disconnect');
    await until(() => !/Edit virtual server/.test(program.desk.run('wmctrl', '-l')), 'the window to close');
  });

  await t.test(
    'a description that somebody writes outlives a kick, and is saved after the next connection',
    async () => {
      const connect = async () => {
        await program.window('');
        await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
        await program.sees('Visitor', '.tree-row.self-client');
      };
      await connect();
      await open(program, 'channel-description', 'app:open-channel-description-window', { channelId: 'ch-1' });
      await program.type('textarea', 'half a sentence');
      await server.kick('Please read the rules');
      await program.sees('You are no longer connected');
      await connect();
      await program.window('channel-description');
      await program.click('button:enabled', 'Apply');
      await program.click('.modal button', 'Replace'); // it replaces another text
      await server.hears(/^channeledit cid=1 channel_description=half\\sa\\ssentence /);
      await program.window('');
    },
  );

  await t.test('without their services, the updater and the server list say so', async () => {
    await open(program, 'updater', 'app:open-updater-window');
    await program.click('button:enabled', 'Try again');
    await open(program, 'server-list', 'app:open-server-list-window');
    await program.sees('could not be loaded');
  });
});

test('a whisper list made in its window whispers with its key', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const cards = [new SoundCard(desk), new SoundCard(desk)];
  const bob = await connected(desk, server, 'Bob', { env: cards[0].env });
  const ann = await connected(desk, server, 'Ann', { env: cards[1].env });
  cards[1].playTone(400);
  await ann.click('[role=menubar] [role=menuitem]', 'Self');
  await ann.click('.oyn-menu-item', 'Whisper lists');
  await ann.click('.modal button', 'Create first list');
  await ann.click('.whisper-hotkey', 'No hotkey');
  await ann.type('.whisper-hotkey', 'j');
  await ann.doubleClick('.whisper-source-rows [role=listitem]', 'Bob');
  await ann.sees('Bob', '.whisper-targets');
  await lookAt(ann, 'whisper-lists');
  await ann.click('.modal-footer button', 'Close');
  // The window that was clicked last has the keyboard.
  await ann.click('.tree-row', 'Ann');
  desk.run('xdotool', 'keydown', 'j');
  await bob.sees('Ann', '.tree-row.whispering');
  await bob.sees('Ann', '.whisper-history');
  desk.run('xdotool', 'keyup', 'j');
  await bob.waitFor(() => !document.querySelector('.tree-row.whispering'));
});

test('a voice that is dragged to the left is heard on the left', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const card = new SoundCard(desk);
  await server.addPerson('Kim');
  const program = await connected(desk, server, 'Listener', { env: card.env });
  await openDialog(program, 'spatial-3d');
  await program.click('.yorn-switch', 'Enable 3D sound');
  await server.talk('Kim', { hertz: 500 });

  await program.find('[data-client]');
  const dragTo = async (part) => {
    const [from, to] = await program.run((x) => {
      const centreOf = (css, across = 0.5) => {
        const { left, top, width, height } = document.querySelector(css).getBoundingClientRect();
        return { x: Math.round(left + width * across), y: Math.round(top + height / 2) };
      };
      return [centreOf('[data-client]'), centreOf('.spatial-room', x)];
    }, part);
    const actions = [
      { type: 'pointerMove', ...from },
      { type: 'pointerDown', button: 0 },
      { type: 'pointerMove', ...to },
      { type: 'pointerUp', button: 0 },
    ];
    await program.request('POST', '/actions', { actions: [{ type: 'pointer', id: 'mouse', actions }] });
  };
  const leftIs = (isLoud) =>
    until(async () => {
      card.forget();
      await until(() => card.heard().length > 24_000, 'the speakers');
      return isLoud(card.loudness(500));
    }, `the left speaker to be ${isLoud}`);
  await dragTo(0.95);
  await leftIs((loudness) => loudness < 0.02);
  await dragTo(0.05);
  await leftIs((loudness) => loudness > 0.02);
});
