// An evening of six hours on a server with 3,000 people, lived in MINUTES: they come and go as often as in six hours,
// and thousands at once. What the program needs must not grow on and on.
import { execFileSync } from 'node:child_process';
import { Desk, Program, sleep, until } from '../tests/program/driver.mjs';
import { StandIn } from '../tests/program/standin.mjs';
import { family, memoryOf } from './support/processes.mjs';

const MINUTES = Number(process.env.MINUTES ?? 20);
const PEOPLE = 3000;
// Each stays for an hour and a half, and moves or mutes himself every ten minutes.
const [COMING_AND_GOING, CHANGES] = [(2 * PEOPLE * 6) / 1.5, PEOPLE * 36].map((all) => Math.ceil(all / MINUTES / 60));
const CONTACTS = 1000;

const server = await StandIn.start({
  ...{ channels: 200, people: PEOPLE, visitors: COMING_AND_GOING, changes: CHANGES, cheerers: 300 },
});
const desk = await Desk.start();

/** In the page: every third of those who are there is a contact. */
async function befriend(count) {
  const walk = (nodes) => nodes.flatMap((node) => [node, ...walk(node.children ?? [])]);
  const people = walk(await window.orvane.invoke('connection:get-tree')).filter(({ meta }) => meta?.uid);
  const contacts = people.filter((_, at) => at % 3 === 0).slice(0, count);
  const book = contacts.map(({ name, meta }) => ({ uniqueId: meta.uid, nickname: name, status: 'friend' }));
  localStorage.setItem('orvane.contacts.v1', JSON.stringify(book));
  dispatchEvent(new StorageEvent('storage', { key: 'orvane.contacts.v1', newValue: JSON.stringify(book) }));
  return book.length;
}

const kilobytesOf = (folder) => Number(execFileSync('du', ['-sk', folder], { encoding: 'utf8' }).split('\t')[0]);

try {
  const program = await Program.start(desk);
  await program.store('orvane.seasonal.override', 'none');
  await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
  await program.sees('Visitor', '[role=tree]');
  await sleep(3000);
  console.log(
    `${await program.run(befriend, CONTACTS)} contacts, ${COMING_AND_GOING} come or go and ${CHANGES} change a second`,
  );

  /** How long a message takes from the server to the screen, in ms. */
  async function delayOfChat(minute) {
    const text = `It is ${minute} past`;
    const start = performance.now();
    await server.act('Cheerer 1', 'sendtextmessage', { targetmode: 3, msg: text });
    await program.sees(text);
    return Math.round(performance.now() - start);
  }

  const isConnected = async () => (await program.invoke('connection:get-state')) === 'connected';
  async function restart() {
    await server.stop('Back in a moment');
    await sleep(3000);
    await server.comeBack();
    await until(isConnected, 'the way back');
  }
  const happenings = Object.fromEntries(
    [
      ['', () => {}],
      ['2,500 time out at once', () => server.crowd({ timeOut: 2500 })],
      ['they come back', () => server.crowd({ return: 2500 })],
      ['the server starts anew', restart],
      ['2,500 time out once more', () => server.crowd({ timeOut: 2500 })],
      ['they come back', () => server.crowd({ return: 2500 })],
    ].map((happening, hour) => [Math.round((hour * MINUTES) / 6), happening]),
  );
  const processes = await until(() => family(program.process.pid)); // a thread may end meanwhile
  /** The web view frees its memory in waves, some dozen seconds apart. */
  async function leastMemoryOfAMinute() {
    const sizes = [];
    for (const end = performance.now() + 60_000; performance.now() < end; await sleep(2000))
      sizes.push(memoryOf(processes));
    return Math.round(Math.min(...sizes));
  }

  const figures = [];
  for (let minute = 0; minute <= MINUTES; minute++) {
    const [what, happen] = happenings[minute] ?? ['', () => {}];
    await happen();
    const delay = await delayOfChat(minute);
    const [memory, disk] = [await leastMemoryOfAMinute(), kilobytesOf(program.data)];
    figures.push({ memory, disk });
    console.log(`${minute} min: ${memory} MiB, ${disk} KB on the disk, chat after ${delay} ms ${what}`);
    if (!(await isConnected())) throw new Error(program.process.output.split('\n').slice(-20).join('\n'));
  }
  const [half, end] = [figures[MINUTES >> 1], figures.at(-1)];
  console.log(
    `second half: ${end.memory - half.memory} MiB and ${end.disk - half.disk} KB more (limits: 50 MiB, 2000 KB)`,
  );
} finally {
  server.end();
  desk.stop();
}
process.exit();
