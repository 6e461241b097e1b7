import { test } from 'node:test';
import { deskFor } from './driver.mjs';
import { plugInCamera } from './pipewire.mjs';
import { standInFor } from './standin.mjs';
import { User } from './user.mjs';

// One that is pulled out does the same, but then Debian 12's PipeWire may take the web view with it.
test('a camera that gives no more pictures ends its broadcast, each time', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskFor(t)]);
  await plugInCamera(desk); // PipeWire runs before the program, as on any desktop
  const camera = desk.children.find(({ spawnfile }) => spawnfile.endsWith('yorn-pictures'));
  const ann = await User.start(desk, 'Ann');
  await ann.connect(server);
  for (const _ of [1, 2]) {
    await ann.program.click('.toolbar button', 'Broadcast your camera');
    await ann.program.waitFor(() => document.querySelector('.modal video')?.videoWidth > 0);
    await ann.program.click('.modal [type=submit]');
    await ann.program.waitFor(() => document.querySelector('.video-tile video')?.videoWidth > 0);
    camera.kill('SIGSTOP');
    await ann.program.find('.toolbar button', 'Broadcast your camera');
    camera.kill('SIGCONT');
  }
});
