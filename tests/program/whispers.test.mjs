// Who hears the user: real keys and clicks, and the stand-in server's record of whom each voice packet was for.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deskFor, Program, sleep, until } from './driver.mjs';
import { hasKeyboard, windowTitled } from './screen.mjs';
import { SoundCard } from './soundCard.mjs';
import { standInFor } from './standin.mjs';

test('what is said to some reaches nobody else', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  for (const name of ['Bob', 'Cid']) await server.addPerson(name);
  const card = new SoundCard(desk);
  const program = await Program.start(desk, { env: card.env });
  await program.invoke('connection:connect', { address: server.address, nickname: 'Ann' });
  await program.sees('Ann', '.tree-row');
  await program.invoke('voice:set-voice-activation', { enabled: true, pushToTalk: false, threshold: 50 });

  const { uniqueId } = await program.invoke('connection:get-server-info');
  const list = async (id, who, hotkey) => {
    const [{ properties }] = await server.clients(who);
    const target = { id: who, kind: 'client', label: who, uid: properties.client_unique_identifier };
    return { id, name: id, hotkey, targets: [{ ...target, serverKey: `uid:${uniqueId}` }] };
  };
  const lists = await Promise.all([
    list('Key', 'Bob', 'f8'),
    list('Other', 'Cid', 'f9'),
    list('Control', 'Bob', 'ctrlleft'),
    list('Pause', 'Bob', 'pause'),
    list('Alt', 'Bob', 'alt+1'),
  ]);
  await program.store('orvane.whisperLists', JSON.stringify(lists));

  const said = async () => (await server.clients('Ann'))[0].said;
  /** Whom a moment's words reach, from the first ones that reach these on. */
  async function hears(who) {
    let before = await said();
    await until(
      async () => {
        const now = await said();
        const heard = Object.keys(now).filter((name) => now[name] > (before[name] ?? 0));
        before = now;
        return String(heard) === who;
      },
      `${who || 'nobody'} to be the only one who hears Ann`,
    );
  }
  const lobby = async () => (await said()).Lobby ?? 0;
  /** Nothing of what happens meanwhile reaches the channel. */
  async function inPrivate(happens) {
    const before = await lobby();
    await happens();
    assert.equal(await lobby(), before);
  }
  const key = (deed, ...names) => desk.run('xdotool', `key${deed}`, ...names);

  card.playTone(400);
  await hears('Lobby');

  await t.test('with a chat open, by every key that writes nothing', async () => {
    await program.click('.side-panel-switch [role=tab]', 'Chat');
    await program.click('.chat-input-row textarea');
    for (const name of ['F8', 'Control_L', 'Pause', 'alt+1']) {
      const keys = name.split('+');
      for (const each of keys) key('down', each);
      await hears('Bob');
      await inPrivate(() => sleep(300));
      for (const each of keys.reverse()) key('up', each);
      await hears('Lobby');
    }
  });

  await t.test('two keys each end their own whisper, and one beside a menu gives back that of the menu', async () => {
    key('down', 'F8');
    await hears('Bob');
    await inPrivate(async () => {
      key('down', 'F9');
      await hears('Cid');
      key('up', 'F9');
      await hears('Bob');
    });
    key('up', 'F8');
    await hears('Lobby');
    await program.rightClick('.tree-row', 'Cid');
    await program.click('[role=menuitem]', 'Whisper');
    await hears('Cid');
    await inPrivate(async () => {
      key('down', 'F8');
      await hears('Bob');
      await program.screenshot('whisper-key');
      key('up', 'F8');
      await hears('Cid');
    });
    await program.click('.toolbar-whisper');
    await hears('Lobby');
  });

  await t.test('a click on whoever has whispered whispers back, however often', async () => {
    await server.talk('Bob', { whisper: true, hertz: 500 });
    await program.sees('Bob', '.whisper-history');
    await server.hush('Bob');
    await program.doubleClick('.whisper-history button', 'Bob');
    await hears('Bob');
    await inPrivate(async () => {
      await program.doubleClick('.whisper-history button', 'Bob');
      await sleep(500);
      await hears('Bob');
    });
    await program.click('.toolbar-whisper');
    await hears('Lobby');
  });

  await t.test('nor whoever gets the number of one who leaves', async () => {
    key('down', 'F8');
    await hears('Bob');
    await server.kick('', 'Bob');
    await program.sees('Nobody hears you', '.toolbar-whisper');
    await server.addPerson('Eve');
    await program.sees('Eve', '.tree-row');
    await inPrivate(() => sleep(1000));
    assert.equal((await said()).Eve, undefined);
    await program.screenshot('whisper-unheard');
    key('up', 'F8');
    await hears('Lobby');
    await server.addPerson('Bob');
  });

  await t.test('nor in a window that the main one draws', async () => {
    await program.click('.toolbar button', 'Watch together');
    const { id } = await windowTitled(desk, 'Watch together');
    desk.run('wmctrl', '-ia', id);
    await hasKeyboard(desk, 'Watch together');
    key('down', 'F8');
    await hears('Bob');
    await inPrivate(() => sleep(300));
    key('up', 'F8');
    await hears('Lobby');
    desk.run('wmctrl', '-ic', id);
  });
});
