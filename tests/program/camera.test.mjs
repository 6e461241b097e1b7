import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { build, deskFor, sleep, stepsOf, until } from './driver.mjs';
import { plugInCamera } from './pipewire.mjs';
import { noWindowTitled, startPanel, windowTitled } from './screen.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

test('a broadcast lasts as long as its camera', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  const step = stepsOf(t, desk);
  const plugIn = async () => {
    await plugInCamera(desk);
    return desk.children.findLast(({ spawnfile }) => spawnfile.endsWith('yorn-pictures'));
  };
  let camera = await plugIn(); // PipeWire runs before the program, as on any desktop
  await desk.firstLine(desk.spawn(join(build, 'yorn-portal'), ['0']));
  const panel = await startPanel(desk);
  const ann = await User.start(desk, 'Ann');
  await ann.connect(server);
  const isShared = () => ann.program.find('.toolbar button', 'Stop your camera');
  const isOver = () => ann.program.find('.toolbar button', 'Broadcast your camera');
  const share = async () => {
    await ann.program.click('.toolbar button', 'Broadcast your camera');
    await ann.program.waitFor(() => document.querySelector('.modal canvas')?.width === 480);
    await ann.program.click('.modal [type=submit]');
    await ann.program.waitFor(() => document.querySelector('.video-tile canvas')?.width > 300);
  };

  await step('it is on only while its user sees the picture, until it is shared', async () => {
    const isOn = () => /"running"/.test(desk.run('pw-dump', 'camera'));
    const icon = await panel.icon();
    await ann.program.click('.toolbar button', 'Broadcast your camera');
    await until(isOn, 'the camera to be on');
    await icon.choose('Collapse main window');
    await until(() => !isOn(), 'the camera to be off');
    icon.activate();
    await until(isOn, 'the camera to be on again');
    await ann.program.click('.modal button', 'Cancel');
  });

  await step('it goes on when the window goes into the tray at once', async () => {
    const icon = await panel.icon();
    await share();
    await icon.choose('Collapse main window');
    await noWindowTitled(desk, 'Orvane Yorn');
    await sleep(12_000); // eight seconds without a picture would end it
    await isShared();
    assert.match(icon.read('ToolTip'), /Others see your screen or camera/);
    icon.activate();
    await windowTitled(desk, 'Orvane Yorn');
    await ann.program.waitFor(() => document.querySelector('.video-tile canvas')?.width > 300);
  });

  await step('it goes on while a headset comes and goes', async () => {
    const microphone = 'media.class=Audio/Source node.name=microphone';
    const parts = ['--capture-props', 'media.class=Audio/Sink', '--playback-props', microphone];
    for (let time = 0; time < 3; time++) {
      const headset = desk.spawn('pw-loopback', ['--name', 'headset', ...parts]);
      await sleep(1500);
      headset.kill('SIGKILL');
      await sleep(1500);
    }
    await isShared();
  });

  await step('it ends when no more pictures come', async () => {
    camera.kill('SIGSTOP');
    await isOver();
    camera.kill('SIGCONT');
  });

  await step('it ends when the camera is pulled out, and another one can be shared at once', async () => {
    for (let time = 0; time < 2; time++) {
      await share();
      camera.kill('SIGKILL');
      await ann.program.sees('The camera no longer sends a picture');
      await isOver();
      camera = await plugIn();
    }
    await share();
  });

  await step('one that was unplugged between two broadcasts can be shared at once', async () => {
    await (await panel.icon()).choose('Stop sharing screen and camera');
    await isOver();
    camera.kill('SIGKILL');
    await plugIn();
    await share();
  });
});
