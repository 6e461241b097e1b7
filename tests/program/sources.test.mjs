// What is shared comes from a desktop that takes its time, changes its mind and restarts its services.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { build, deskFor, sleep, stepsOf, until } from './driver.mjs';
import { endPipeWire, plugInCamera, showInPipeWire } from './pipewire.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

const BLUE = Buffer.alloc(640 * 360 * 4, Buffer.from([255, 0, 0, 255]));

test('what is chosen reaches those for whom it was chosen, as long as it is there', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const step = stepsOf(t, desk);
  const showScreen = () => showInPipeWire(desk, 'screen', 'Screen', [640, 360], BLUE);
  let screen = await showScreen();
  const portal = desk.spawn(join(build, 'yorn-portal'), ['asks']);
  await desk.firstLine(portal);
  const strangers = await server.addChannel('Strangers');
  const ann = await User.start(desk, 'Ann');
  const { program } = ann;
  await ann.connect(server);
  const [{ id: clid }] = await server.clients();
  const moveTo = (cid) => server.act('Ann', 'clientmove', { clid, cid });
  const broadcasts = async () =>
    (await server.heard()).filter((line) => /^broadcastvideo .*ssrc=[1-9]/.test(line)).length;
  const ask = async (button) => {
    const asked = portal.output.length;
    await program.click(...button);
    await program.click('.modal [type=submit]');
    await until(() => portal.output.length > asked, "the desktop's question");
  };
  const choose = (node) => portal.stdin.write(`${node}\n`);
  const begin = ['.toolbar button', 'Broadcast your screen'];
  const stop = ['.toolbar button', 'Stop your screen'];

  await step('nothing is shown where the user was moved meanwhile', async () => {
    await ask(begin);
    await moveTo(strangers);
    await program.sees('You are in another channel now');
    choose(screen);
    await program.find(...begin);
    await sleep(2000);
    assert.equal(await broadcasts(), 0);
    await moveTo(1);
  });

  await step('a desktop that agrees, but names no picture, harms nothing', async () => {
    await ask(begin);
    choose(-1);
    await program.sees('could not be captured', '.video-message');
  });

  await step('a desktop that no longer answers is no leave to show the whole screen', async () => {
    const before = await broadcasts();
    await program.click(...begin);
    await program.sees('Your desktop will ask', '.modal');
    portal.kill('SIGSTOP');
    await program.click('.modal [type=submit]');
    await program.sees('could not be captured', '.video-message');
    portal.kill('SIGCONT');
    assert.equal(await broadcasts(), before);
  });

  await step('a shared window is followed through all its sizes, and shows only the part that counts', async () => {
    await ask(begin);
    choose(screen);
    const window = desk.children.findLast(({ spawnfile }) => spawnfile.endsWith('yorn-pictures'));
    const isBlue = (width, height) => {
      const canvas = document.querySelector('.video-tile canvas');
      if (canvas?.width !== width || canvas.height !== height) return false;
      const { data } = canvas.getContext('2d').getImageData(0, 0, width, height);
      return data.every((value, at) => at % 4 > 2 || Math.abs(value - (at % 4 === 2 ? 255 : 0)) < 30);
    };
    await program.waitFor(isBlue, 480, 270);
    for (const [size, shown, ...preview] of [
      ['1000 500', '1000 500', 480, 240],
      ['320 200', '320 200', 320, 200],
      ['1920 1080', '640 360', 480, 270],
    ]) {
      window.stdin.write(`${size} ${shown}\n`);
      await program.waitFor(isBlue, ...preview);
    }
    await program.click(...stop);
    await program.find(...begin);
  });

  await step('sharing can be stopped while the desktop asks for another source', async () => {
    await ask(begin);
    choose(screen);
    await program.sees('Change source', '.video-tile');
    await ask(['.video-tile button', 'Change source']);
    await program.click(...stop);
    await program.find(...begin);
    choose(screen);
  });

  await step(
    'whoever is moved while choosing another source reads who sees the shared one, and can end that',
    async () => {
      await ask(begin);
      choose(screen);
      await program.sees('Change source', '.video-tile');
      await ask(['.video-tile button', 'Change source']);
      await moveTo(strangers);
      await program.sees('shown to everybody in Strangers', '.video-message');
      desk.screenshot('moved-while-sharing');
      await program.click('.video-message button', 'Stop sharing');
      await program.find(...begin);
      choose(screen);
      await moveTo(1);
    },
  );

  await step('when PipeWire restarts, what was shared is over, is known to be, and can begin again', async () => {
    await plugInCamera(desk);
    const shareCamera = async () => {
      await program.click('.toolbar button', 'Broadcast your camera');
      await program.click('.modal [type=submit]');
      await program.find('.toolbar button', 'Stop your camera');
    };
    await shareCamera();
    await ask(begin);
    choose(screen);
    await program.sees('Change source', '.video-tile');
    const began = Date.now();
    endPipeWire(desk);
    await program.sees('no longer sends a picture', '.video-message');
    await program.find(...begin);
    await program.find('.toolbar button', 'Broadcast your camera');
    assert.ok(Date.now() - began < 10_000);
    screen = await showScreen();
    await plugInCamera(desk);
    await shareCamera();
    assert.ok(!/has not answered/.test(program.process.output));
    await program.click('.toolbar button', 'Stop your camera');
  });

  await step('where the settings of the desktop forbid all cameras, the user reads that', async () => {
    desk.end(portal);
    await desk.firstLine(desk.spawn(join(build, 'yorn-portal'), ['0', 'no-cameras']));
    await program.click('.toolbar button', 'Broadcast your camera');
    await program.sees('Access to the camera was denied', '.video-message');
  });
});
