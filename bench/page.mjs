// The main window on a server with 500 channels and 2,000 clients, measured inside the page of the real program.
import { readFileSync } from 'node:fs';
import { Desk, Program, sleep } from '../tests/program/driver.mjs';
import { StandIn } from '../tests/program/standin.mjs';

/** In the page: how long each large tree takes from its arrival as text until a frame with it has been drawn. */
function watchTrees() {
  window.trees = [];
  const arrived = ({ detail }) => {
    if (detail.length < 500_000 || !detail.includes('"server-root"')) return;
    const start = performance.now();
    window.treeText = detail;
    const drawn = () => {
      const shown = document.querySelector('[role=tree]')?.offsetHeight > 2500 * 20;
      if (shown) window.trees.push(performance.now() - start);
      else afterFrame(drawn);
    };
    afterFrame(drawn);
  };
  const afterFrame = (then) => requestAnimationFrame(() => setTimeout(then));
  addEventListener('yorn:to-page', arrived, true);
}

/** In the page: notes every stretch in which it could not take a message. */
function watchBlocks() {
  const { port1, port2 } = new MessageChannel();
  const blocks = [];
  let last = performance.now();
  port1.onmessage = () => {
    const now = performance.now();
    if (now - last > 1) blocks.push(now - last);
    last = now;
    port2.postMessage(0);
  };
  port2.postMessage(0);
  window.endBlocks = () => (port1.close(), blocks);
}

/** In the page: no tree can show sooner than its text is read. */
function timeToRead() {
  const start = performance.now();
  for (let round = 0; round < 5; round++) JSON.parse(window.treeText);
  return ((performance.now() - start) / 5).toFixed(0);
}

async function scrollTree(frames) {
  const scroller = document.querySelector('.channel-tree');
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
  await program.run(watchTrees);
  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  const [first] = await program.waitFor(() => window.trees.length > 0 && window.trees);
  await sleep(4000);
  const bounds = `(floor: ${await program.run(timeToRead)} ms, limit: 200 ms)`;
  console.log(`first tree, from its event to the screen: ${first.toFixed(0)} ms ${bounds}`);

  await program.run(() => (window.trees = []));
  for (let count = 1; count <= 10; count++) {
    await server.addPerson(`A newcomer ${count}`);
    await program.waitFor((wanted) => window.trees.length >= wanted, count);
  }
  console.log(`changed tree, slowest of 10: ${longest(await program.run(() => window.trees))} ms ${bounds}`);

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

  await report('scrolling', 200, 'scrolled frame', () => program.run(scrollTree, 200));
  const sentence = 'The quick brown fox jumps over the lazy dog. ';
  let typed = '';
  await report('typing', sentence.length, 'typed key', async () => {
    desk.run('xdotool', 'type', '--delay', '200', sentence);
    typed += sentence;
    await program.waitFor((text) => document.querySelector('.chat-input-row textarea').value === text, typed);
  });

  await program.store('orvane.seasonal.override', 'winter');
  const beforeSnow = ranFor();
  await sleep(5000);
  console.log(`work of the page for each second of falling snow: ${((ranFor() - beforeSnow) / 5).toFixed(0)} ms`);
} finally {
  server.end();
  desk.stop();
}
