import { test } from 'node:test';
import { deskFor, Key, Program, until } from './driver.mjs';
import { standInFor } from './standin.mjs';

test('real keys talk, and the other windows work together with the main one', async (t) => {
  const server = await standInFor(t);
  await server.addPerson('Kim');
  const desk = await deskFor(t);
  const program = await Program.start(desk);
  const isHeld = (held) => until(async () => (await program.invoke('voice:get-state')).pttHeld === held);
  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  await program.click('[role=treeitem]', 'Visitor');

  await t.test('push-to-talk on a key and on a side button of the mouse', async () => {
    await program.invoke('voice:set-voice-activation', { enabled: false, pushToTalk: true });
    desk.run('xdotool', 'keydown', 'space');
    await isHeld(true);
    desk.run('xdotool', 'keyup', 'space');
    await isHeld(false);

    await program.run(() => localStorage.setItem('orvane.hotkeys', '{"ptt":"mouse4"}'));
    desk.run('xdotool', 'getactivewindow', 'mousemove', '--window', '%1', '600', '300', 'mousedown', '8');
    await isHeld(true);
    desk.run('xdotool', 'mouseup', '8');
    await isHeld(false);
  });

  await t.test('the tree in its own window selects in the main one, and has its own dialogs', async () => {
    await program.invoke('app:open-channel-tree-window');
    await program.window('channel-tree');
    await program.click('[role=treeitem]', 'Kim');
    await program.rightClick('[role=treeitem]', 'Kim');
    await program.click('[role=menuitem]', 'Poke');
    await program.type('.modal input', `hello${Key.Enter}`);
    await server.hears(/^clientpoke .*msg=hello/);
    await program.window('');
    await program.sees('Kim', '.side-panel');
  });

  await t.test('a poke opens its window', async () => {
    const [visitor] = await server.clients('Visitor');
    await server.act('Kim', 'clientpoke', { clid: visitor.id, msg: 'wake up' });
    await program.window('poke-received');
    await program.sees('wake up');
  });
});
