// Windows give their memory back, and wait for nothing outside them.
import { readFileSync } from 'node:fs';
import { Desk, Program, sleep, until } from '../tests/program/driver.mjs';
import { serve, startPanel, windowTitled } from '../tests/program/screen.mjs';

const desk = await Desk.start();
const panel = await startPanel(desk);
const silentService = await serve({ after() {} }, () => {});
const program = await Program.start(desk, { env: { ORVANE_YORN_SERVICES: JSON.stringify({ '*': silentService }) } });
await panel.icon();
// Falling snow, drawn without a graphics card, would be most of what is measured.
await program.invoke('app:patch-view-preferences', { showSeasonalEffects: false });

const megabytes = (pid) =>
  Number(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8').match(/^Anonymous: +(\d+)/m)[1]) / 1024;

/** The least of half a minute: the web process frees what is dead in its own time. */
async function memory() {
  const least = { program: Infinity, 'web processes': Infinity };
  for (let second = 0; second < 30; second++, await sleep(1000)) {
    const children = desk.run('pgrep', '-P', program.process.pid, '-f', 'WebKit').trim().split('\n');
    least.program = Math.min(least.program, megabytes(program.process.pid));
    least['web processes'] = Math.min(
      least['web processes'],
      children.map(megabytes).reduce((a, b) => a + b),
    );
  }
  return least;
}

async function openAndClose(count) {
  for (let index = 0; index < count; index++) {
    const route = ['settings', 'profiles', 'connect'][index % 3];
    await program.invoke(`app:open-${route}-window`, {});
    await program.window(route);
    await program.run(() => void setTimeout(window.yornShell.close, 50));
    await until(async () => (await program.request('GET', '/window/handles')).length === handles.length);
    await program.request('POST', '/window', { handle: handles[0] });
  }
}

/** The slowest of many calls that pass the desktop's thread and the core, while the tray has much to tell. */
const slowestCall = () =>
  program.run(async () => {
    let slowest = 0;
    for (let round = 0; round < 20; round++) {
      await window.orvane.invoke('voice:set-muted', round % 2 === 0);
      for (const end = performance.now() + 200; performance.now() < end;) {
        const start = performance.now();
        await window.orvane.invoke('app:get-version');
        slowest = Math.max(slowest, performance.now() - start);
      }
    }
    return slowest;
  });

await sleep(3000);
await program.window('');
const handles = [
  await program.request('GET', '/window'),
  ...(await program.request('GET', '/window/handles')).slice(1),
];
await openAndClose(15); // caches fill
const before = await memory();
await openAndClose(100);
const after = await memory();
for (const [part, floor] of Object.entries(before)) {
  console.log(
    `${part} after 100 windows: ${after[part].toFixed(1)} MB (floor: ${floor.toFixed(1)} MB, limit: ${(floor * 1.1).toFixed(1)} MB)`,
  );
}

const undisturbed = await slowestCall();
panel.kill('SIGSTOP');
await program.run(() => {
  window.orvane.send('weblist:list-servers');
  window.orvane.send('updater:refresh');
  window.orvane.send('app:show-open-dialog', { title: 'Waiting' });
});
await windowTitled(desk, 'Waiting');
await sleep(1000);
console.log(
  `slowest call with a frozen tray, an open dialog and silent services: ${(await slowestCall()).toFixed(0)} ms (floor: ${undisturbed.toFixed(0)} ms, limit: 60 ms)`,
);
process.exit();
