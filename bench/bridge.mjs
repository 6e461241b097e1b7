// The road between core and page: one call, and large trees to four open windows.
import { Desk, Program, sleep } from '../tests/program/driver.mjs';
import { StandIn } from '../tests/program/standin.mjs';
import { loadOf, median, threadNamed } from './support/processes.mjs';

const ENTERINGS = 5;

const WINDOWS = {
  '': null,
  'channel-tree': ['app:open-channel-tree-window'],
  'dialog/favorites': ['app:open-dialog-window', { view: 'favorites', params: {} }],
  profiles: ['app:open-profiles-window'],
};

async function timeCalls() {
  const batches = [];
  for (let batch = 0; batch < 9; batch++) {
    const start = performance.now();
    for (let call = 0; call < 200; call++) await window.orvane.invoke('app:get-system-locale');
    batches.push((performance.now() - start) / 200);
  }
  return batches;
}

/** In the page, also where its view doesn't ask for the trees. */
function takeTrees() {
  window.wholeTrees = 0;
  window.orvane.on('connection:on-tree-changed', () => {});
  addEventListener('yorn:to-page', ({ detail }) => (window.wholeTrees += detail.length > 500_000));
}

function watchFrames() {
  const seen = (window.seen = []);
  let last = performance.now();
  requestAnimationFrame(function frame() {
    const now = performance.now();
    seen.push(now - last);
    last = now;
    if (window.seen === seen) requestAnimationFrame(frame);
  });
}

const desk = await Desk.start();
let program;

async function inEveryWindow(inPage, ...args) {
  const results = [];
  for (const route of Object.keys(WINDOWS)) {
    await program.window(route);
    results.push(await program.run(inPage, ...args));
  }
  return results;
}

async function startWithWindows() {
  program = await Program.start(desk);
  await program.store('orvane.seasonal.override', 'none');
  await sleep(3000);
  for (const opening of Object.values(WINDOWS)) if (opening) await program.invoke(...opening);
  await inEveryWindow(() => {});
  await sleep(2000);
}

async function longestFrame(work) {
  await inEveryWindow(watchFrames);
  await work();
  return Math.max(...(await inEveryWindow(() => window.seen)).flat());
}

const printFrames = (what, longest) =>
  console.log(`longest time between frames, ${what}: ${longest.toFixed(0)} ms (limit: 60 ms)`);

async function enter(options) {
  const server = await StandIn.start({ channels: 500, people: 2000, ...options });
  await program.window('');
  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  await sleep(5000);
  return server;
}

try {
  // Each time in a new program: none of the code for a server has run in it yet.
  const entering = [];
  let busy;
  for (let run = 0; run < ENTERINGS; run++) {
    busy?.end();
    program?.kill();
    await program?.ended();
    await startWithWindows();
    entering.push(await longestFrame(async () => (busy = await enter({ changes: 50 }))));
  }
  printFrames(`entering, median of ${ENTERINGS}`, median(entering));

  const busyFrames = await longestFrame(async () => {
    const [load] = await loadOf([threadNamed(program.process.pid, 'yorn-core')]);
    console.log(`core thread at 50 changes a second: ${load.toFixed(1)} % (limit: 25 %)`);
  });
  printFrames('50 changes a second', busyFrames);
  await program.window('');
  await program.invoke('connection:disconnect');
  busy.end();

  await sleep(2000);
  printFrames('four windows at rest', await longestFrame(() => sleep(5000)));
  await program.window('');
  console.log(`a page call and its answer: ${median(await program.run(timeCalls)).toFixed(2)} ms (limit: 1 ms)`);

  const calm = await enter({ channels: 270, people: 1070 });
  const size = JSON.stringify(await program.invoke('connection:get-tree')).length / 1000;
  await inEveryWindow(takeTrees);
  const largeEvents = await longestFrame(async () => {
    for (let count = 0; count < 10; count++) {
      await calm.addPerson(`Newcomer ${count}`);
      await program.run(() => void fetch('yorn-whole-tree://probe/'));
      await sleep(1000);
    }
  });
  printFrames(`an event of ${size.toFixed(0)} KB to all four each second`, largeEvents);
  const taken = await inEveryWindow(() => window.wholeTrees);
  if (taken.some((count) => count < 10)) throw new Error(`the windows got ${taken} of the ten large events`);
  calm.end();
} finally {
  desk.stop();
}
