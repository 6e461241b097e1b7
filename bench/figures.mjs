// The whole program in one table, each figure beside the floor that its libraries set.
import { execFileSync } from 'node:child_process';
import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { build, Desk, sleep, until } from '../tests/program/driver.mjs';
import { SoundCard } from '../tests/program/soundCard.mjs';
import { StandIn } from '../tests/program/standin.mjs';
import { family, loadOf, median, memoryOf, sum } from './support/processes.mjs';
import { startProgram } from './support/start.mjs';

const STARTS = 7;
const desk = await Desk.start();
const rows = [];
const row = (what, unit, value, floor, floorIs) => {
  const shown = (number) => `${number.toFixed(unit === '%' ? 1 : 0)} ${unit}`;
  rows.push(`| ${what} | ${shown(value)} | ${shown(floor)} | ${floorIs} |`);
};

async function startBareView() {
  const began = Date.now();
  const process = desk.spawn(join(build, 'yorn-bare-view'));
  const painted = await until(() => Number(/^\d{13}$/m.exec(process.output)?.[0]), 'the bare view');
  return { process, paint: painted - began };
}

async function startUp() {
  const runs = [];
  for (let run = 0, data; run < STARTS; run++) {
    const bare = await startBareView();
    desk.end(bare.process);
    const program = await startProgram(desk, { data });
    program.kill();
    await program.ended();
    data = program.data;
    runs.push([bare.paint, program.paint, program.usable]);
  }
  const [floor, paint, usable] = [0, 1, 2].map((column) => median(runs.map((run) => run[column])));
  row(
    `start to the first paint (${(paint / floor).toFixed(2)} times; limit 1.3)`,
    'ms',
    paint,
    floor,
    'an empty web view',
  );
  row('start to the whole main window', 'ms', usable, floor, 'an empty web view');
}

/** What winter and summer bring by themselves; the figures must not depend on the day on which they are taken. */
const inWinter = (program) => program.store('orvane.seasonal.override', 'winter');
const inSummer = (program) => program.store('orvane.seasonal.override', 'none');

/** Of the back end alone, and with the page. */
async function costOf({ process }) {
  await sleep(15_000); // the web view still compiles and collects for a while
  const pids = family(process.pid);
  const loads = await loadOf(pids, 30);
  return { backEnd: loads[0], whole: sum(loads), memory: memoryOf(pids) };
}

async function joining(server, card = new SoundCard(desk), nickname = 'Visitor') {
  const program = await startProgram(desk, { env: card.env });
  await program.invoke('connection:connect', { address: server.address, nickname });
  await program.sees('Lobby', '.tree-row');
  await inSummer(program);
  return program;
}

async function costOn(options) {
  const server = await StandIn.start(options);
  const program = await joining(server);
  const cost = await costOf(program);
  program.kill();
  server.end();
  return cost;
}

/** In per cent of a core, from the voice benchmark's floors: microseconds for 20 ms of sound. */
function voiceFloors() {
  const printed = execFileSync(join(build, 'bench-voice'), { encoding: 'utf8' });
  const floor = (line) => new RegExp(`^${line}.*floor: (\\d+)`, 'm').exec(printed)[1] / 200;
  return { talker: floor('100 talkers') / 100, ownVoice: floor('own voice') };
}

async function memoryAndLoad() {
  const bareView = await startBareView();
  const bare = await costOf(bareView);
  desk.end(bareView.process);
  const program = await startProgram(desk, { env: new SoundCard(desk).env });
  await inWinter(program);
  const snowing = await costOf(program);
  await inSummer(program);
  const idle = await costOf(program);
  program.kill();
  row('memory, idle', 'MiB', idle.memory, bare.memory, 'an empty web view');
  row('memory, 2,000 clients', 'MiB', (await costOn({ channels: 500, people: 2000 })).memory, bare.memory, 'the same');
  row('one core, not connected (limit 1 %)', '%', idle.whole, bare.whole, 'the same');
  row('the same while a seasonal effect shows (limit 10 %)', '%', snowing.whole, bare.whole, 'the same');

  const { talker, ownVoice } = voiceFloors();
  for (const talkers of [0, 1, 100]) {
    const { backEnd, whole } = await costOn({ talkers });
    const floor = ownVoice + talkers * talker;
    const times = `${(whole / floor).toFixed(2)} times${talkers ? '' : '; limit 1.5'}`;
    const what = `one core, connected, ${talkers} speaking (${times}; ${(whole - backEnd).toFixed(1)} % of it the page)`;
    row(what, '%', whole, floor, 'Opus, canceller and suppressor alone');
  }
}

async function mouthToEar() {
  const server = await StandIn.start();
  const [mouth, ear] = [new SoundCard(desk), new SoundCard(desk)];
  const speaker = await joining(server, mouth, 'Speaker');
  await joining(server, ear, 'Listener');
  await speaker.invoke('voice:set-voice-activation', { enabled: false, pushToTalk: false, threshold: 50 });
  const [live, ready] = ['microphone.wav', 'ready.wav'].map((name) => join(mouth.folder, name));
  mouth.playTone(450);
  const delays = [];
  while (delays.length < 9) {
    renameSync(live, ready);
    await sleep(1000 + Math.random() * 20);
    ear.forget();
    renameSync(ready, live);
    const spoken = performance.now();
    while (!ear.heard().some((sample) => Math.abs(sample) > 0.05) && performance.now() - spoken < 5000) await sleep(1);
    delays.push(performance.now() - spoken);
  }
  server.end();
  const floorIs = "Opus's frame and look-ahead, and the 100 ms that a listener buffers";
  row('mouth to ear over loopback', 'ms', median(delays), 20 + 6.5 + 100, floorIs);
}

try {
  const chosen = process.env.ONLY?.split(',');
  for (const measure of [startUp, memoryAndLoad, mouthToEar])
    if (chosen?.includes(measure.name) ?? true) await measure();
  console.log(['| what | measured | floor | the floor is |', '| --- | --- | --- | --- |', ...rows].join('\n'));
} finally {
  desk.stop();
}
