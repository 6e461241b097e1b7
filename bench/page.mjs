// The main window on a server with 500 channels and 2,000 clients, measured inside the page of the real program.
import { readFileSync } from 'node:fs';
import { Desk, Program, sleep } from '../tests/program/driver.mjs';
import { StandIn } from '../tests/program/standin.mjs';

/** In the page: how long each tree takes from its arrival as text until a frame with it has been drawn. */
function watchTrees() {
  window.trees = [];
  let arrival;
  const arrived = ({ detail }) => {
    arrival = performance.now();
    if (detail.length > 900_000) window.treeText = detail;
  };
  addEventListener('yorn:to-page', arrived, true);
  window.orvane.on('connection:on-tree-changed', () => {
    const start = arrival;
    requestAnimationFrame(() => {
      const rows = (document.querySelector('[role=tree]')?.offsetHeight ?? 0) / 24;
      setTimeout(() => window.trees.push({ rows, time: performance.now() - start }));
    });
  });
}

/**
 * In the page: notes every stretch in which it could not take a message. A worker knocks as often as its timer
 * allows, so a block reads up to 4 ms too long. A message port would go through another process and add its delays.
 */
async function watchBlocks() {
  const knock = () => setInterval(() => postMessage(0), 1);
  const worker = new Worker(URL.createObjectURL(new Blob([`(${knock})()`])));
  await new Promise((started) => (worker.onmessage = started));
  const blocks = [];
  let last = performance.now();
  worker.onmessage = () => {
    const now = performance.now();
    blocks.push(now - last);
    last = now;
  };
  window.endBlocks = () => (worker.terminate(), blocks);
}

/** In the page: no tree can show sooner than its text is read. */
function timeToRead() {
  const start = performance.now();
  for (let round = 0; round < 5; round++) JSON.parse(window.treeText);
  return ((performance.now() - start) / 5).toFixed(0);
}

async function scroll(selector, frames) {
  const scroller = document.querySelector(selector);
  for (let frame = 0; frame < frames; frame++) {
    scroller.scrollTop += 72;
    await new Promise(requestAnimationFrame);
  }
  scroller.scrollTop = 0;
}

function watchRows() {
  window.touched = new Set();
  const note = ({ target }) =>
    window.touched.add((target.closest ? target : target.parentElement).closest('.tree-row'));
  const everything = { subtree: true, childList: true, attributes: true, characterData: true };
  new MutationObserver((changes) => changes.forEach(note)).observe(document.querySelector('.channel-tree'), everything);
}

const longest = (times) => Math.max(0, ...times).toFixed(0);
const server = await StandIn.start({ channels: 500, people: 2000 });
const desk = await Desk.start();

try {
  const program = await Program.start(desk);
  const blocksDuring = async (work) => {
    await program.run(watchBlocks);
    await work();
    return program.run(() => window.endBlocks());
  };
  await program.store('orvane.seasonal.override', 'none');
  await sleep(3000);
  await program.run(watchTrees);
  const slowestTree = async (work) => {
    await program.run(() => (window.trees = []));
    await work();
    await program.waitFor(() => window.trees.some(({ rows }) => rows > 2500));
    await sleep(300);
    return longest(await program.run(() => window.trees.map(({ time }) => time)));
  };
  const entering = await slowestTree(() =>
    program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' }),
  );
  await sleep(4000);
  await program.run(() => void fetch('yorn-whole-tree://probe/none'));
  await program.waitFor(() => !document.querySelector('[role=tree]'));
  const whole = await slowestTree(() => program.run(() => void fetch('yorn-whole-tree://probe/')));
  const changes = [];
  for (let count = 1; count <= 10; count++)
    changes.push(await slowestTree(() => server.addPerson(`A newcomer ${count}`)));
  console.log(`from a tree's event to the screen, slowest while entering: ${entering} ms (limit: 200 ms)`);
  console.log(
    `the same, a whole tree at once: ${whole} ms (floor: ${await program.run(timeToRead)} ms, limit: 200 ms)`,
  );
  console.log(`the same, slowest of 10 changes: ${longest(changes)} ms (limit: 200 ms)`);

  await program.sees('A newcomer 1', '.tree-row');
  await program.run(watchRows);
  await server.talk('A newcomer 2', { hertz: 440 });
  await program.sees('A newcomer 2', '.tree-row.talking');
  await server.hush('A newcomer 2');
  await program.waitFor(() => !document.querySelector('.tree-row.talking'));
  console.log(`rows that a talk lamp changes: ${await program.run(() => window.touched.size)} (limit: 1)`);

  for (let count = 1; count <= 200; count++) {
    await server.act(`A newcomer ${1 + (count % 3)}`, 'sendtextmessage', {
      targetmode: 3,
      msg: `Message **${count}** :)`,
    });
  }
  await program.click('.side-panel-switch [role=tab]', 'Chat');
  await program.sees('Message 200', '.chat-messages');
  await program.click('.chat-input-row textarea');
  await sleep(3000);

  // On a busy machine a block includes waiting for a processor; the time for which the page's thread ran does not.
  const page = desk.run('pgrep', '-P', program.process.pid, '-f', 'WebKitWebProcess').split('\n')[0];
  const ranFor = () => parseInt(readFileSync(`/proc/${page}/task/${page}/schedstat`, 'utf8')) / 1e6;
  const idle = longest(await blocksDuring(() => sleep(5000)));

  async function report(doing, steps, step, work) {
    const before = ranFor();
    await work();
    console.log(`work of the page for each ${step}: ${((ranFor() - before) / steps).toFixed(1)} ms (limit: 16 ms)`);
    const blocks = await blocksDuring(work);
    const over = `${blocks.filter((time) => time > 16).length} over the limit in ${steps} steps`;
    console.log(`longest block while ${doing}: ${longest(blocks)} ms, ${over} (floor: ${idle} ms, limit: 16 ms)`);
  }

  const sentence = 'The quick brown fox jumps over the lazy dog. ';
  let typed = '';
  async function scrollAndType(weather) {
    await report(`scrolling${weather}`, 200, 'scrolled frame', () => program.run(scroll, '.channel-tree', 200));
    await report(`typing${weather}`, sentence.length, 'typed key', async () => {
      desk.run('xdotool', 'type', '--delay', '200', sentence);
      typed += sentence;
      await program.waitFor((text) => document.querySelector('.chat-input-row textarea').value === text, typed);
    });
  }
  await scrollAndType('');

  await program.store('orvane.seasonal.override', 'winter');
  const beforeSnow = ranFor();
  await sleep(5000);
  console.log(`work of the page for each second of falling snow: ${((ranFor() - beforeSnow) / 5).toFixed(0)} ms`);
  await scrollAndType(' in the snow');

  await program.store('orvane.seasonal.override', 'none');
  await program.invoke('app:open-dialog-window', { view: 'client-db', params: {} });
  await program.window('dialog/client-db');
  await program.find('.yorn-table-row');
  await report('scrolling through 2,000 known clients', 200, 'scrolled frame of that list', () =>
    program.run(scroll, '.yorn-table', 200),
  );

  await program.invoke('app:open-permission-editor-window', { tab: 'groups-server' });
  await program.window('permission-editor');
  await program.find('.permission-table .yorn-table-row');
  await report('scrolling through all permissions', 200, 'scrolled frame of the permissions', () =>
    program.run(scroll, '.permission-table', 200),
  );
  const wanted = 'i_client_needed_poke_power';
  await program.click('.permission-filters input[type=search]');
  await report('searching permissions', wanted.length, 'typed key of the search', async () => {
    await program.type('.permission-filters input[type=search]', '\uE009a');
    await program.request('DELETE', '/actions');
    desk.run('xdotool', 'type', '--delay', '200', wanted);
    await program.waitFor((text) => document.querySelector('.permission-filters input').value === text, wanted);
  });
} finally {
  server.end();
  desk.stop();
}
