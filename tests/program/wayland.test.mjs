import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { Desk, Program, until } from './driver.mjs';

test('the program starts under Wayland, without an X server', async (t) => {
  const desk = await Desk.withoutScreen();
  t.after(() => desk.stop());
  desk.spawn('weston', ['--backend=headless-backend.so', '--use-pixman', '--socket=wayland-test', '--idle-time=0']);
  await until(() => existsSync(join(desk.home, 'wayland-test')), 'the compositor');
  const program = await Program.start(desk, { env: { WAYLAND_DISPLAY: 'wayland-test' } });
  await program.invoke('app:open-settings-window');
  await program.window('settings');
  await program.click('button', 'Playback');
  await program.sees('Playback device');
});
