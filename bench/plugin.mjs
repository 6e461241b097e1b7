// What a plugin costs: a call of its page and the answer, beside a call of the program's own page, and its memory.
import { readFileSync } from 'node:fs';
import { Desk, Program, root, sleep } from '../tests/program/driver.mjs';
import { family, median, memoryOf } from './support/processes.mjs';

const desk = await Desk.start();
const program = await Program.start(desk);

const memory = () => memoryOf(family(program.process.pid));

const timeCalls = async (call) => {
  const batches = [];
  for (let batch = 0; batch < 9; batch++) {
    const start = performance.now();
    for (let count = 0; count < 100; count++) await call();
    batches.push((performance.now() - start) / 100);
    await new Promise((later) => setTimeout(later, 200)); // more in a row would have to wait
  }
  return batches;
};
const inPage = `(${timeCalls})(() => window.orvane.invoke('app:get-system-locale'))`;
const inPlugin = (call) => `return (${timeCalls})(${call})`;

async function askPlugin(body) {
  const port = readFileSync(`${program.data}/plugins/probe/port`, 'utf8');
  const response = await fetch(`http://127.0.0.1:${port}/`, { method: 'POST', body });
  return (await response.json()).value;
}

try {
  await program.store('orvane.seasonal.override', 'none');
  await program.invoke('plugins:install', `${root}/tests/program/probe-plugin`);
  await sleep(5000);
  const before = memory();
  const page = median(await program.run(new Function(`return ${inPage}`)));
  await program.invoke('plugins:enable', 'probe');
  await sleep(5000);
  console.log(`memory of a running plugin: ${(memory() - before).toFixed(0)} MiB`);
  const waiting = median(await askPlugin(inPlugin(`() => require('fs').existsSync('x')`)));
  const promising = median(await askPlugin(inPlugin(`() => context.storage.get('x')`)));
  console.log(`a page call and its answer: ${page.toFixed(2)} ms`);
  console.log(
    `a plugin's call and its answer: ${promising.toFixed(2)} ms, ${waiting.toFixed(2)} ms for one that waits`,
  );
} finally {
  desk.stop();
}
