// Windows open at once, give their memory back, and wait for nothing outside them.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build, Desk, Program, sleep, until } from '../tests/program/driver.mjs';
import { serve, startPanel, windowTitled } from '../tests/program/screen.mjs';
import { median, sum } from './support/processes.mjs';

const WINDOWS = 100;
const FIRST = 50; // caches fill, and what is free in the heap is used up

const desk = await Desk.start();
const panel = await startPanel(desk);
const silentService = await serve({ after() {} }, () => {});
const program = await Program.start(desk, { env: { ORVANE_YORN_SERVICES: JSON.stringify({ '*': silentService }) } });
await panel.icon();
// Falling snow, drawn without a graphics card, would be most of what is measured.
await program.invoke('app:patch-view-preferences', { showSeasonalEffects: false });

const megabytes = (pid) =>
  Number(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8').match(/^Anonymous: +(\d+)/m)[1]) / 1024;

const pages = () => desk.run('pgrep', '-P', program.process.pid, '-f', 'WebKit').trim().split('\n');

/** The web view itself keeps some of each window. */
async function bareViewAfter(windows) {
  const process = desk.spawn(join(build, 'yorn-bare-view'), [String(windows)]);
  await until(() => process.output.includes('closed'), 'the last window', 300_000);
  const size = megabytes(process.pid);
  desk.end(process);
  return size;
}

/** Without the pictures of the window that has just closed. */
async function settledSize() {
  const sizes = [];
  for (; sizes.length < 12; await sleep(250)) sizes.push(megabytes(program.process.pid));
  return Math.min(...sizes);
}

/** The least that the web processes had meanwhile: they free what is dead in waves, some dozens of windows apart. */
async function openAndClose(count) {
  let least = Infinity;
  for (let index = 0; index < count; index++) {
    const route = ['settings', 'profiles', 'connect'][index % 3];
    await program.invoke(`app:open-${route}-window`, {});
    await program.window(route);
    await program.run(() => void setTimeout(window.yornShell.close, 50));
    await until(async () => (await program.request('GET', '/window/handles')).length === handles.length);
    await program.request('POST', '/window', { handle: handles[0] });
    least = Math.min(least, sum(pages().map(megabytes)));
  }
  return least;
}

/** One after another, from the call to the first frame that shows. */
async function openingTimes(count) {
  const times = [];
  for (let index = 0; index < count; index++) {
    const route = ['settings', 'profiles', 'connect'][index % 3];
    await program.request('POST', '/window', { handle: handles[0] });
    const called = await program.run((name) => {
      void window.orvane.invoke(`app:open-${name}-window`, {});
      return performance.timeOrigin + performance.now();
    }, route);
    await sleep(700); // whoever looks at the page slows it down
    await program.window(route);
    const painted = await program.waitFor(
      () => performance.timeOrigin + performance.getEntriesByName('window')[0].startTime,
    );
    times.push(painted - called);
    await program.run(() => void setTimeout(window.yornShell.close, 50));
    await until(async () => (await program.request('GET', '/window/handles')).length === handles.length);
  }
  return times;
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
const times = await openingTimes(30);
console.log(
  `from a window's call to its first paint: ${median(times).toFixed(0)} ms (limit: 150 ms), ` +
    `the slowest of ${times.length} ${Math.max(...times).toFixed(0)} ms`,
);
await program.request('POST', '/window', { handle: handles[0] });
const bareViews = Promise.all([1, 2].map((times) => bareViewAfter(FIRST + times * WINDOWS)));
await openAndClose(FIRST);
const floor = await openAndClose(WINDOWS);
const before = await settledSize();
const least = await openAndClose(WINDOWS);
const grown = (await settledSize()) - before;
const [few, many] = await bareViews;
console.log(
  `the program grows with ${WINDOWS} windows by ${grown.toFixed(1)} MB (floor: ${(many - few).toFixed(1)} MB, ` +
    `a bare web view; limit: ${(2 * (many - few)).toFixed(1)} MB)`,
);
console.log(
  `web processes after ${WINDOWS} more windows: ${least.toFixed(0)} MB ` +
    `(floor: ${floor.toFixed(0)} MB, limit: ${(floor * 1.5).toFixed(0)} MB)`,
);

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
