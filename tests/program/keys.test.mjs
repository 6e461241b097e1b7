import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deskFor, Key, Program, sleep, until } from './driver.mjs';
import { openDialog } from './looks.mjs';
import { hasKeyboard, windowTitled } from './screen.mjs';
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

  await t.test('a poke does not cut the speaker off, and back in the window the first press counts', async () => {
    await program.run(() => localStorage.removeItem('orvane.hotkeys'));
    const [visitor] = await server.clients('Visitor');
    desk.run('xdotool', 'keydown', 'space');
    await isHeld(true);
    await server.act('Kim', 'clientpoke', { clid: visitor.id, msg: 'hello' });
    const { id } = await windowTitled(desk, 'You were poked');
    await sleep(500);
    await hasKeyboard(desk, 'Orvane Yorn'); // what somebody is typing goes on there
    desk.run('wmctrl', '-ia', id);
    await hasKeyboard(desk, 'You were poked');
    await sleep(500);
    await isHeld(true);
    desk.run('xdotool', 'keyup', 'space');
    await isHeld(false);
    desk.run('xdotool', 'key', 'Escape');
    await hasKeyboard(desk, 'Orvane Yorn');
    desk.run('xdotool', 'keydown', 'space');
    await isHeld(true);
    desk.run('xdotool', 'keyup', 'space');
    await isHeld(false);
  });

  await t.test('in a window without the tree the talk key works too, and a letter only mutes', async () => {
    await program.run(() => localStorage.removeItem('orvane.hotkeys'));
    // The settings window applies what is stored.
    await program.store('orvane.settings.audio.pushToTalk', 'true');
    await program.invoke('app:open-settings-window', { page: 'messages' });
    const { id } = await windowTitled(desk, 'Settings');
    desk.run('wmctrl', '-ia', id);
    await until(() => Number(desk.run('xdotool', 'getactivewindow')) === Number(id), 'the window to get the keyboard');
    // Nothing shows when the window has learnt that there is a connection to talk on.
    await until(async () => {
      desk.run('xdotool', 'keyup', 'space', 'key', 'm', 'keydown', 'space');
      await sleep(200);
      return (await program.invoke('voice:get-state')).pttHeld;
    }, 'the key to be held');
    desk.run('xdotool', 'keyup', 'space');
    await isHeld(false);
    assert.equal((await program.invoke('voice:get-state')).muted, true);
    desk.run('wmctrl', '-ic', id);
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

test('the hand on the mouse', async (t) => {
  const server = await standInFor(t);
  await server.addChannel('Games');
  await server.addPerson('Kim');
  const desk = await deskFor(t);
  const program = await Program.start(desk, { env: { ORVANE_YORN_LOG: 'debug' } });
  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  await program.sees('Kim', '.tree-row');
  const placeOf = async (selector, text) => {
    const middle = (it) => {
      const { left, top, width, height } = it.getBoundingClientRect();
      return [screenX + left + width / 2, screenY + top + height / 2].map(Math.round);
    };
    return (await program.run(middle, await program.find(selector, text))).map(String);
  };

  await t.test('waits on a busy machine for the keys before it, and two clicks stay a double one', async () => {
    await program.run(() => {
      addEventListener('keydown', () => {
        for (const began = performance.now(); performance.now() - began < 100;);
      });
    });
    const kim = await placeOf('.tree-row', 'Kim');
    desk.run('xdotool', 'mousemove', ...kim, 'key', 'shift', 'click', '--repeat', '2', '--delay', '20', '1');
    await program.click('.chat-input-row textarea');
    const lobby = await placeOf('.chat-tab', 'Lobby');
    desk.run('xdotool', 'mousemove', ...lobby, 'type', '--delay', '10', 'only for you');
    desk.run('xdotool', 'key', 'Return', 'click', '1', 'type', '--delay', '10', 'for all');
    desk.run('xdotool', 'key', 'Return');
    await server.hears(/^sendtextmessage targetmode=1 .*msg=only\\sfor\\syou( |$)/);
    await server.hears(/^sendtextmessage targetmode=2 .*msg=for\\sall( |$)/);
  });

  await t.test('rests on a button while its words change, and the web view reads them anew', async () => {
    desk.run('xdotool', 'mousemove', ...(await placeOf('.is-silencing')));
    await program.find('.is-silencing:hover');
    await program.run(async () => {
      const pointed = new Promise((done) => addEventListener('mousemove', done, { once: true }));
      document.querySelector('.is-silencing:hover').title = 'Off';
      await pointed;
    });
  });

  await t.test('clicks twice where the first click closes a window, and does nothing to what lies behind', async () => {
    await until(async () => {
      await openDialog(program, 'about');
      const cross = await placeOf('.is-close');
      await sleep(600); // or this would go on with the click before
      desk.run('xdotool', 'mousemove', ...cross, 'click', '--repeat', '2', '--delay', '250', '1');
      await program.window('');
      return /main.*mousedown: it began on/.test(program.process.output);
    }, 'the second click to be dropped');
  });

  await t.test('trembles: it clicks and double-clicks all the same, and drags from further on', async () => {
    const go = (x, y) => ['mousemove_relative', '--', String(x), String(y), 'sleep', '0.01'];
    const click = ['mousedown', '1', ...go(4, -3), ...go(2, 4), 'mouseup', '1', ...go(-6, -1)];
    const channelOf = async (who) => (await server.clients(who))[0].channel;
    desk.run('xdotool', 'mousemove', ...(await placeOf('.tree-row', 'Kim')), ...click);
    await program.find('.tree-row.selected', 'Kim');
    // On a busy machine the second click may come too late, and the drop before the page has agreed to it.
    await until(async () => {
      desk.run('xdotool', 'mousemove', ...(await placeOf('.tree-row', 'Games')), ...click, ...click);
      await sleep(1000);
      return (await channelOf('Visitor')) === 2;
    }, 'the visitor to be in "Games"');
    await program.find('.tree-row.own-channel', 'Games');
    await until(async () => {
      const [kim, games] = [await placeOf('.tree-row', 'Kim'), await placeOf('.tree-row', 'Games')];
      const pause = ['sleep', '0.3'];
      const way = [...go(5, 5), ...go(10, 10), ...pause, 'mousemove', ...games, ...pause, ...go(1, 1), ...pause];
      desk.run('xdotool', 'mousemove', ...kim, 'mousedown', '1', ...way, 'mouseup', '1');
      await sleep(1000);
      return (await channelOf('Kim')) === 2;
    }, 'Kim to be in "Games"');
  });
});
