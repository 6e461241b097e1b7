import { test } from 'node:test';
import { Chromium } from './chromium.mjs';
import { deskFor, stepsOf, until } from './driver.mjs';
import { line, standInFor } from './standin.mjs';
import { User } from './user.mjs';

const SCREEN_SECTION = '9';
const isBlue = ([red, green, blue]) => blue > 180 && red < 90 && green < 90;

test('another peer connection sees what the program shares, and is seen', async (t) => {
  const [server, desk, elsewhere] = await Promise.all([standInFor(t), deskFor(t), deskFor(t)]);
  const chromium = await Chromium.behind(t, elsewhere, server);
  const ann = await User.start(desk, 'Ann');
  const step = stepsOf(t, desk, elsewhere);

  await step('the shared screen arrives', async () => {
    await ann.connect(server);
    await ann.program.run(() => {
      const style = 'position: fixed; inset: 0; background: blue; z-index: 9999; pointer-events: none; opacity: 1';
      document.body.append(Object.assign(document.createElement('div'), { id: 'blue', style }));
    });
    await ann.program.run(() =>
      [...document.querySelectorAll('.toolbar button')].find((it) => it.ariaLabel === 'Broadcast your screen').click(),
    );
    await ann.program.waitFor(() => {
      const button = document.querySelector('.modal [type=submit]');
      return button && !button.disabled && (button.click(), true);
    });
    const screen = () => chromium.seen.videos[SCREEN_SECTION];
    await until(() => screen()?.points.filter(isBlue).length > 40, 'a blue screen in Chromium');
    const before = screen().frames;
    await until(() => screen().frames > before + 20, 'a picture that moves on');
    await ann.program.run(() => document.querySelector('#blue').remove());
  });

  await step('a picture from there shows here', async () => {
    const kim = await server.addPerson('Kim');
    await server.say(line('notifybroadcastvideo', { bid: 7, bt: 1, sclid: kim }));
    await server.say(line('notifyrtcstreamassignment', { streamid: chromium.ssrc, sclid: kim, media: 3 }));
    await ann.program.sees('Kim', '.video-tile');
    await ann.program.run(() =>
      [...document.querySelectorAll('.video-tile')]
        .find((it) => it.innerText.includes('Kim'))
        .querySelector('button')
        .click(),
    );
    await ann.program.waitFor(() => {
      const tile = [...document.querySelectorAll('.video-tile')].find((it) => it.innerText.includes('Kim'));
      const video = tile.querySelector('video');
      if (!video?.videoWidth) return false;
      const canvas = Object.assign(document.createElement('canvas'), { width: 10, height: 10 });
      const context = canvas.getContext('2d');
      context.drawImage(video, 0, 0, 10, 10);
      const [red, green, blue] = context.getImageData(5, 5, 1, 1).data;
      return green > 180 && red < 90 && blue < 90;
    });
  });
});
