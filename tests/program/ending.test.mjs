import assert from 'node:assert/strict';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { Console } from './console.mjs';
import { diskIn } from './disk.mjs';
import { Desk, deskFor, Program, sleep, until } from './driver.mjs';
import { windowTitled } from './screen.mjs';
import { SoundCard } from './soundCard.mjs';
import { standInFor } from './standin.mjs';

test('at logout the server hears a goodbye, a recording is saved, and a start meanwhile waits for its turn', async (t) => {
  const desk = await Desk.withoutScreen();
  t.after(() => desk.stop());
  const standin = await standInFor(t);
  const disk = diskIn(desk);
  const card = new SoundCard(desk);
  card.playTone(500);
  const first = new Console(desk, { ...card.env, ...disk.env });
  await first.invoke('connection:connect', { address: standin.address, nickname: 'Visitor' });
  await until(async () => (await first.invoke('connection:get-state')) === 'connected');
  await first.invoke('voice:set-voice-activation', { enabled: false, pushToTalk: false });
  await first.invoke('voice:start-recording');
  await until(async () => (await standin.clients('Visitor'))[0].voiceFrames > 25);

  // A server that doesn't answer, and a disk, make the goodbye last as long as it may.
  writeFileSync(disk.hanging, '');
  await first.invoke('voice:set-master-volume', 50);
  standin.process.kill('SIGSTOP');
  const began = Date.now();
  first.process.kill('SIGTERM');
  await sleep(200);
  const second = new Console(desk, first.env);
  assert.equal(await second.invoke('connection:get-state'), 'disconnected');
  assert.equal(first.process.exitCode, 0);
  rmSync(disk.hanging);
  const recordings = join(desk.home, 'Orvane/recordings');
  const [recording] = readdirSync(recordings);
  assert.ok(readFileSync(join(recordings, recording)).length > 20_000);
  assert.ok(Date.now() - began < 10_000);
  standin.process.kill('SIGCONT');
  await until(async () => !(await standin.clients('Visitor').catch(() => null)), 'the goodbye', 5000);
});

test('when the screen goes first, the server still hears a goodbye', async (t) => {
  const [standin, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const program = await Program.start(desk, { args: [`oynserver://${standin.address}?nickname=Visitor`] });
  await program.sees('Lobby', '.tree-row');
  desk.end(desk.children.find(({ spawnfile }) => spawnfile === 'Xvfb'));
  await standin.hears(/^clientdisconnect/);
  assert.equal(await program.ended(), 0);
});

test('a page that hangs keeps nobody from quitting', async (t) => {
  const desk = await deskFor(t);
  const standin = await standInFor(t);
  const program = await Program.start(desk);
  await program.invoke('connection:connect', { address: standin.address, nickname: 'Visitor' });
  await program.sees('Lobby', '.tree-row');
  program
    .run(
      () =>
        void setTimeout(() => {
          for (;;);
        }),
    )
    .catch(() => {});
  await sleep(500);
  const { id } = await windowTitled(desk, 'Orvane Yorn');
  for (let tries = 0; tries < 2; tries++) {
    desk.run('wmctrl', '-ic', id);
    await sleep(4000);
  }
  assert.equal(await program.ended(), 0);
});
