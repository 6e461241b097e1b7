import { test } from 'node:test';
import { deskFor, sleep, stepsOf, until } from './driver.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

const RED = [255, 0, 0];
const GREEN = [0, 255, 0];
const BLUE = [0, 0, 255];

/** What stands on the screen at that part of somebody's picture. */
async function colourAt({ program, desk }, name, across = 0.5, down = 0.5) {
  const [x, y] = await program.run(
    (text, right, below) => {
      const tile = [...document.querySelectorAll('.video-tile')].find((it) => it.innerText.includes(text));
      const video = tile.querySelector('video');
      const { x: left, y: top, width, height } = video.getBoundingClientRect();
      // The picture keeps its shape within the element.
      const scale = Math.min(width / video.videoWidth, height / video.videoHeight);
      const [w, h] = [video.videoWidth * scale, video.videoHeight * scale];
      return [screenX + left + (width - w) / 2 + w * right, screenY + top + (height - h) / 2 + h * below];
    },
    name,
    across,
    down,
  );
  const area = `1x1+${Math.round(x)}+${Math.round(y)}`;
  const text = desk.run('import', '-silent', '-window', 'root', '-crop', area, '-depth', '8', 'txt:-');
  return /#([0-9A-F]{6})/
    .exec(text)[1]
    .match(/../g)
    .map((digits) => parseInt(digits, 16));
}

const isNear = (colour, wanted) => colour.every((value, at) => Math.abs(value - wanted[at]) < 70);
const shows = (user, name, colour, ...where) =>
  until(async () => isNear(await colourAt(user, name, ...where), colour), `${name}'s picture in ${colour}`);

test('screens and cameras are seen by others', async (t) => {
  const [server, ...desks] = await Promise.all([standInFor(t), deskFor(t), deskFor(t)]);
  const [ann, bob] = await Promise.all(desks.map((desk, at) => User.start(desk, ['Ann', 'Bob'][at])));
  const step = stepsOf(t, ...desks);
  let corner;

  await step('two broadcasts show at once, each in its own tile', async () => {
    await server.addPerson('Kim');
    await server.addPerson('Lee');
    await bob.connect(server);
    await server.showVideo('Kim', { pattern: 'red' });
    await server.showVideo('Lee', { pattern: 'green', camera: true });
    await bob.program.click('.side-panel-switch [role=tab]', 'Video');
    await bob.program.sees('Lee', '.video-tile'); // whose "Stop watching" comes where Kim's "Watch" was
    await bob.program.click('.video-tile button', 'Watch'); // a camera shows by itself
    await shows(bob, 'Kim', RED);
    await shows(bob, 'Lee', GREEN);
    for (let look = 0; look < 6; look++) {
      const colours = [await colourAt(bob, 'Kim'), await colourAt(bob, 'Lee')];
      if (!isNear(colours[0], RED) || !isNear(colours[1], GREEN))
        throw new Error(`the pictures are ${colours.join(' and ')}`);
      await sleep(50);
    }
  });

  await step('a picture that ends while the page is busy does not hold it up', async () => {
    await bob.program.run(() => {
      const end = performance.now() + 1000;
      while (performance.now() < end);
      [...document.querySelectorAll('.video-tile button')].find((it) => it.innerText === 'Stop watching').click();
    });
    await bob.program.click('.video-tile button', 'Watch');
    await shows(bob, 'Kim', RED);
    await shows(bob, 'Lee', GREEN);
  });

  await step('the screen of one program shows in another', async () => {
    await ann.connect(server);
    corner = await ann.program.run(() => {
      const style = 'position: fixed; left: 0; top: 0; width: 200px; height: 200px; background: blue; z-index: 9999';
      document.body.append(Object.assign(document.createElement('div'), { style }));
      return [(screenX + 100) / screen.width, (screenY + 100) / screen.height];
    });
    await ann.program.click('.toolbar button', 'Broadcast your screen');
    await ann.program.sees('whole screen', '.modal');
    await ann.program.click('.modal button', 'Broadcast');
    await ann.program.sees('You', '.video-tile');
    await bob.program.sees('Ann', '.video-tile');
    await bob.program.click('.video-tile button', 'Watch');
    await shows(bob, 'Ann', BLUE, ...corner);
    await ann.program.sees('Viewers: 1', '.video-tile');
  });

  await step('a connection that dies is made anew by itself', async () => {
    const resets = async () => (await server.heard()).filter((line) => line.startsWith('rtcsessionreset')).length;
    for (const name of ['Bob', 'Ann']) {
      const before = await resets();
      await server.cutVideo(name);
      await until(async () => (await resets()) > before, 'a reset', 15_000);
      await sleep(2000); // so long the last picture may stay of what has gone
      await shows(bob, 'Ann', BLUE, ...corner);
    }
  });

  await step('a screen that is no longer shared is gone', async () => {
    await ann.program.click('.toolbar button', 'Stop your screen');
    await bob.program.waitFor(
      () => ![...document.querySelectorAll('.video-tile')].some((it) => it.innerText.includes('Ann')),
    );
    await ann.program.waitFor(
      () => ![...document.querySelectorAll('.video-name')].some((it) => it.innerText.includes('You')),
    );
  });
});
