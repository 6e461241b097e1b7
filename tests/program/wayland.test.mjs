import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { build, Desk, Program, stepsOf, until } from './driver.mjs';
import { colourOf, isBlue } from './looks.mjs';
import { showInPipeWire } from './pipewire.mjs';
import { standInFor } from './standin.mjs';

const BLUE = Buffer.alloc(640 * 360 * 4, Buffer.from([255, 0, 0, 255]));

async function deskUnderWayland(t) {
  const desk = await Desk.withoutScreen();
  t.after(() => desk.stop());
  const screen = ['--backend=headless-backend.so', '--use-pixman', '--width=1920', '--height=1080', '--idle-time=0'];
  desk.spawn('weston', [...screen, '--socket=wayland-test']);
  await until(() => existsSync(join(desk.home, 'wayland-test')), 'the compositor');
  desk.env.WAYLAND_DISPLAY = 'wayland-test';
  return desk;
}

test('the program under Wayland, without an X server', async (t) => {
  const [server, desk] = await Promise.all([standInFor(t), deskUnderWayland(t)]);
  const program = await Program.start(desk);
  const step = stepsOf(t);

  await step('windows open', async () => {
    await program.invoke('app:open-settings-window');
    await program.window('settings');
    await program.click('button', 'Playback');
    await program.sees('Playback device');
    await program.window('');
  });

  await step("what is chosen in the desktop's picker is shared", async () => {
    const id = await showInPipeWire(desk, 'screen', 'Screen', [640, 360], BLUE);
    await desk.firstLine(desk.spawn(join(build, 'yorn-portal'), [String(id)]));
    await program.invoke('connection:connect', { address: server.address, nickname: 'Ann' });
    await program.click('.toolbar button', 'Broadcast your screen');
    await program.sees('Your desktop will ask', '.modal');
    await program.click('.modal [type=submit]');
    await until(async () => isBlue(await program.run(colourOf, '')), 'the blue picture');
    await program.click('.toolbar button', 'Stop your screen');
  });
});

test("windows grow with the desktop's texts, under Wayland too", async (t) => {
  const desk = await deskUnderWayland(t);
  const settings = join(desk.home, '.config/glib-2.0/settings');
  mkdirSync(settings, { recursive: true });
  writeFileSync(join(settings, 'keyfile'), '[org/gnome/desktop/interface]\ntext-scaling-factor=1.25\n');
  const program = await Program.start(desk, { env: { GSETTINGS_BACKEND: 'keyfile' } });
  await program.waitFor(() => innerWidth === 1280 && outerWidth === 1600);
});
