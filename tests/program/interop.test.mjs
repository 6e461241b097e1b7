import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Chromium } from './chromium.mjs';
import { deskFor, Key, sleep, stepsOf, until } from './driver.mjs';
import { colourOf, isBlue } from './looks.mjs';
import { Network } from './network.mjs';
import { plugInCamera } from './pipewire.mjs';
import { noWindowTitled, startPanel, windowTitled } from './screen.mjs';
import { line, standInFor } from './standin.mjs';
import { User } from './user.mjs';

const [CAMERA, SCREEN, FIRST_FREE, SECOND_FREE] = ['8', '9', '10', '11'];

const isGreen = ([red, green, blue]) => green > 180 && red < 90 && blue < 90;
const isRed = ([red, green, blue]) => red > 180 && green < 90 && blue < 90;

test('another peer connection sees what the program shares, and is seen and heard', async (t) => {
  const [server, desk, elsewhere] = await Promise.all([standInFor(t), deskFor(t), deskFor(t)]);
  const network = await Network.between(t, 'program', 'chromium');
  network.lost = 0.05;
  const chromium = await Chromium.behind(t, elsewhere, server, { network });
  const panel = await startPanel(desk);
  const ann = await User.start(desk, 'Ann');
  const step = stepsOf(t, desk, elsewhere);
  const movesOn = async (section) => {
    const before = chromium.seen.videos[section].frames;
    await until(() => chromium.seen.videos[section].frames > before + 20, 'a picture that moves on');
  };

  const shared = [];
  /** One more person shares a screen with sound, in these sections. */
  const share = async (nickname, ...sections) => {
    const sclid = await server.addPerson(nickname);
    const [picture, sound] = await chromium.send(...sections);
    shared.push(`bid=${sclid} bt=1 sclid=${sclid}`);
    await server.say(`notifybroadcastvideo ${shared.join('|')}`);
    await server.say(line('notifyrtcstreamassignment', { streamid: picture, sclid, media: 3 }));
    await server.say(line('notifyrtcstreamassignment', { streamid: sound, sclid, media: 4 }));
  };
  const shows = (nickname, isRight) =>
    until(async () => isRight(await ann.program.run(colourOf, nickname)), `${nickname}'s picture`);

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
    await share('Kim', FIRST_FREE, '1');
    await ann.program.click('.video-tile button', 'Watch');
    await shows('Kim', isGreen);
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
    // Chromium itself halves and doubles the size, as the machine and the network allow.
    chromium.orders.push({ encode: { section: FIRST_FREE, codec: 'video/VP8', shrunk: 4 } });
    await until(async () => (await seen()).width < width, 'a smaller picture');
    chromium.orders.push({ encode: { section: FIRST_FREE, codec: 'video/H264' } });
    await until(async () => (await seen()).width >= width, 'a larger picture');
    await until(() => chromium.seen.sends[FIRST_FREE] === 'video/H264', 'H.264 from Chromium');
    const { frames } = await seen();
    await until(async () => (await seen()).frames > frames + 20, 'a picture that moves on');
  });

  await step('a second broadcast shows and sounds beside it, each as loud as wanted', async () => {
    await share('Lee', SECOND_FREE, '2');
    await ann.program.click('.video-tile button', 'Watch');
    await shows('Lee', isRed);
    await shows('Kim', isGreen);
    ann.card.forget();
    await Promise.all([ann.card.hearsTone(1000), ann.card.hearsTone(2000)]);
    await ann.program.type('.video-tile:last-child input', Key.Home);
    await until(async () => {
      ann.card.forget();
      await sleep(500);
      return ann.card.loudness(1000) > 0.1 && ann.card.loudness(2000) < 0.01;
    }, 'the first one alone');
  });

  await step('a camera runs beside them, with what is behind its user blurred', async () => {
    await plugInCamera(ann.desk);
    await ann.program.click('.toolbar button', 'Broadcast your camera');
    await ann.program.waitFor(() => document.querySelector('.modal canvas')?.width > 300);
    await ann.program.click('.modal label', 'Blur');
    await ann.program.waitFor(() => document.querySelector('.modal label:nth-of-type(2) input').checked);
    await ann.program.waitFor(() => document.querySelector('.modal canvas')?.width > 300);
    await ann.program.click('.modal [type=submit]');
    // Of a hundred points, the second and third are on the wall, and the 95th and 96th on the shirt.
    const differ = ([one], [other]) => Math.abs(one - other);
    await until(() => {
      const points = chromium.seen.videos[CAMERA]?.points;
      return points && differ(points[1], points[2]) < 30 && differ(points[94], points[95]) > 50;
    }, 'a sharp person in front of a blurred wall');
    // Two threads that draw frames at once could get each other's.
    for (let look = 0; look < 8; look++) {
      const wall = chromium.seen.videos[CAMERA].points[1];
      const [kim, lee] = await Promise.all(['Kim', 'Lee'].map((name) => ann.program.waitFor(colourOf, name)));
      const isRight = isGreen(kim) && isRed(lee) && !isGreen(wall) && !isRed(wall);
      assert.ok(isRight, `Kim ${kim}, Lee ${lee}, wall ${wall}`);
      await sleep(250);
    }
  });

  await step('both broadcasts go on in another channel', async () => {
    await server.addChannel('Quiet');
    await ann.join('Quiet');
    await until(async () => (await server.heard()).filter((it) => /^broadcastvideo .*ssrc=[1-9]/.test(it)).length > 3);
    await Promise.all([movesOn(SCREEN), movesOn(CAMERA)]);
  });

  await step('and while the window lies in the tray', async () => {
    const icon = await panel.icon();
    await icon.choose('Collapse main window');
    await noWindowTitled(ann.desk, 'Orvane Yorn');
    await Promise.all([movesOn(SCREEN), movesOn(CAMERA)]);
    icon.activate();
    await windowTitled(ann.desk, 'Orvane Yorn');
  });

  await step('a path that dies in one direction makes way for a new one; when that dies too, it is told', async () => {
    const resets = async () => (await server.heard()).filter((it) => it.startsWith('rtcsessionreset')).length;
    const before = await resets(); // a busy machine may have brought one about
    const { frames } = chromium.seen.videos[SCREEN];
    network.cut('chromium');
    await until(async () => (await resets()) > before, 'a new session', 15_000);
    await until(() => chromium.seen.videos[SCREEN]?.frames < frames, 'the screen anew');
    await movesOn(SCREEN);
    network.cut('program');
    await ann.program.sees('Your broadcasts were stopped');
  });
});

test('where only H.264 is taken, the shared screen comes in it', async (t) => {
  const [server, desk, elsewhere] = await Promise.all([standInFor(t), deskFor(t), deskFor(t)]);
  const chromium = await Chromium.behind(t, elsewhere, server, { codec: 'video/H264' });
  const ann = await User.start(desk, 'Ann');
  await ann.connect(server);
  await ann.program.click('.toolbar button', 'Broadcast your screen');
  await ann.program.click('.modal [type=submit]');
  await until(() => chromium.seen.videos[SCREEN]?.frames > 20, 'a moving picture in Chromium');
});
