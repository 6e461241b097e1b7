import { test } from 'node:test';
import { Chromium } from './chromium.mjs';
import { deskFor, stepsOf, until } from './driver.mjs';
import { colourOf, isBlue } from './looks.mjs';
import { Network } from './network.mjs';
import { line, standInFor } from './standin.mjs';
import { User } from './user.mjs';

const [CAMERA, SCREEN, FIRST_FREE] = ['8', '9', '10'];

test('another peer connection sees what the program shares, and is seen and heard', async (t) => {
  const [server, desk, elsewhere] = await Promise.all([standInFor(t), deskFor(t), deskFor(t)]);
  const network = await Network.between(t, 'program', 'chromium');
  network.lost = 0.05;
  const chromium = await Chromium.behind(t, elsewhere, server, { network });
  const ann = await User.start(desk, 'Ann', { env: { ORVANE_YORN_MOCK_CAPTURE: '1' } });
  const step = stepsOf(t, desk, elsewhere);
  const movesOn = async (section) => {
    const before = chromium.seen.videos[section].frames;
    await until(() => chromium.seen.videos[section].frames > before + 20, 'a picture that moves on');
  };

  await step('the shared screen arrives, although packets get lost', async () => {
    await ann.connect(server);
    await ann.program.run(() => {
      const style = 'position: fixed; inset: 60px 0; background: blue; z-index: 9999; pointer-events: none';
      document.body.append(Object.assign(document.createElement('div'), { id: 'blue', style }));
    });
    await ann.program.click('.toolbar button', 'Broadcast your screen');
    await ann.program.click('.modal [type=submit]');
    await until(() => chromium.seen.videos[SCREEN]?.points.filter(isBlue).length > 40, 'a blue screen in Chromium');
    await movesOn(SCREEN);
    await ann.program.run(() => document.querySelector('#blue').remove());
  });

  await step('a picture and a sound that are offered later come here', async () => {
    const kim = await server.addPerson('Kim');
    const [picture, sound] = await chromium.send(FIRST_FREE, '1');
    await server.say(line('notifybroadcastvideo', { bid: 7, bt: 1, sclid: kim }));
    await server.say(line('notifyrtcstreamassignment', { streamid: picture, sclid: kim, media: 3 }));
    await server.say(line('notifyrtcstreamassignment', { streamid: sound, sclid: kim, media: 4 }));
    await ann.program.click('.video-tile button', 'Watch');
    await until(async () => {
      const [red, green, blue] = await ann.program.run(colourOf, 'Kim');
      return green > 180 && red < 90 && blue < 90;
    }, 'a green picture');
    await ann.card.hearsTone(1000);
    await movesOn(SCREEN);
  });

  await step('so does one of another size, and in another codec', async () => {
    const seen = () =>
      ann.program.run(() => {
        const video = document.querySelector('.video-tile video');
        return { width: video.videoWidth, frames: video.getVideoPlaybackQuality().totalVideoFrames };
      });
    const { width } = await seen();
    chromium.orders.push({ encode: { section: FIRST_FREE, codec: 'video/VP8', shrunk: 2 } });
    await until(async () => (await seen()).width === width / 2, 'a smaller picture');
    chromium.orders.push({ encode: { section: FIRST_FREE, codec: 'video/H264' } });
    await until(async () => (await seen()).width === width, 'a larger picture');
    await until(() => chromium.seen.sends === 'video/H264', 'H.264 from Chromium');
    const { frames } = await seen();
    await until(async () => (await seen()).frames > frames + 20, 'a picture that moves on');
  });

  await step('the broadcast goes on in another channel', async () => {
    await server.addChannel('Quiet');
    await ann.join('Quiet');
    await until(async () => (await server.heard()).filter((it) => /^broadcastvideo .*ssrc=[1-9]/.test(it)).length > 1);
    await movesOn(SCREEN);
  });

  await step('the camera arrives too', async () => {
    await ann.program.click('.toolbar button', 'Broadcast your camera');
    await ann.program.click('.modal [type=submit]');
    await until(() => chromium.seen.videos[CAMERA], 'the camera');
  });

  await step('a path that dies in one direction makes way for a new one; when that dies too, it is told', async () => {
    const isReset = async (times) =>
      (await server.heard()).filter((it) => it.startsWith('rtcsessionreset')).length === times;
    network.cut('chromium');
    await until(() => isReset(1), 'a new session', 15_000);
    await until(() => !chromium.seen.videos[SCREEN], 'an empty page');
    await until(() => chromium.seen.videos[SCREEN], 'the screen again');
    await movesOn(SCREEN);
    network.cut('program');
    await ann.program.sees('Your broadcasts were stopped');
  });
});
