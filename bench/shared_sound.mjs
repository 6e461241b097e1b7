// The sound of a shared screen: what it costs, and how far it is from its picture.
import { Desk, sleep, until } from '../tests/program/driver.mjs';
import { PipeWire, PulseAudio } from '../tests/program/soundServers.mjs';
import { StandIn } from '../tests/program/standin.mjs';
import { User } from '../tests/program/user.mjs';
import { Beats, samplesOf } from './support/beats.mjs';
import { clockInTile, showClock } from './support/clock.mjs';
import { family, loadOf, median, sum } from './support/processes.mjs';

const FILM = 3000;
const ROUNDS = 3;
const SECONDS = 10;

const ends = [];
const run = { after: (end) => ends.push(end) };

/** In per cent of a core: the encoder for the same kind of sound. */
async function costOfEncoder(desk) {
  const source = 'audiotestsrc is-live=true samplesperbuffer=960 ! audio/x-raw,format=S16LE,rate=48000,channels=2';
  const encoder = 'opusenc bitrate=128000 complexity=5 dtx=true inband-fec=true packet-loss-percentage=5';
  const process = desk.spawn('gst-launch-1.0', ['-q', ...`${source} ! ${encoder} ! fakesink`.split(' ')]);
  await sleep(2000);
  const [load] = await loadOf([process.pid], SECONDS);
  desk.end(process);
  return load;
}

const BUTTONS = { on: 'Stop sound', off: 'Share sound' }; // as each state shows them

/** The same share with and without sound, in turns. */
async function costOfSound({ program }) {
  const loads = { on: [], off: [] };
  for (let round = 0; round < ROUNDS; round++)
    for (const [now, next] of [
      ['on', 'off'],
      ['off', 'on'],
    ]) {
      await program.sees(BUTTONS[now], '.video-tile');
      await sleep(3000);
      loads[now].push(sum(await loadOf(family(program.process.pid), SECONDS)));
      await program.click('.video-tile button', BUTTONS[now]);
    }
  await program.sees(BUTTONS.on, '.video-tile');
  return median(loads.on) - median(loads.off);
}

/** How much later a beat leaves the viewer's speakers than it left the broadcaster's, in ms. */
async function delayOfSound(sound, { card }) {
  const [here, there] = [new Beats(), new Beats()];
  card.forget();
  const polling = setInterval(() => there.take(card.take()), 5);
  for await (const samples of samplesOf(sound.listen({ latencyMs: 10 }))) {
    here.take(samples);
    if (here.times.length > 12) break;
  }
  clearInterval(polling);
  const delays = here.delaysTo(there);
  if (delays.length < 6) throw new Error(`only ${delays.length} beats were heard on the other side`);
  return median(delays);
}

async function delayOfPicture({ program }) {
  const delays = [];
  for (; delays.length < 60; await sleep(97)) delays.push((await program.run(clockInTile)).delay);
  return median(delays);
}

async function measure(Server) {
  const [desk, elsewhere, server] = await Promise.all([Desk.start('1280x720'), Desk.start(), StandIn.start()]);
  run.after(() => [desk, elsewhere].forEach((it) => it.stop()));
  run.after(() => server.end());
  const sound = new Server(desk);
  await sound.start();
  const ann = await User.start(desk, 'Ann', { card: { env: {} } });
  const bob = await User.start(elsewhere, 'Bob');
  await ann.connect(server);
  await bob.connect(server);
  const endFilm = sound.play(FILM, 'speakers');
  await ann.program.click('.toolbar button', 'Broadcast your screen');
  await ann.program.click('.modal label', 'Share system sound');
  await ann.program.click('.modal [type=submit]');
  await ann.program.sees(BUTTONS.on, '.video-tile');
  await bob.program.click('.side-panel-switch [role=tab]', 'Video');
  await bob.program.click('.video-tile button', 'Watch');
  await bob.card.hearsTone(FILM);
  await showClock(run, desk);
  await until(async () => (await bob.program.run(clockInTile))?.frames > 30, 'a picture');
  await sleep(5000);
  const [cost, floor] = [await costOfSound(ann), await costOfEncoder(desk)];

  endFilm();
  sound.play(FILM, 'speakers', 200);
  await sleep(3000);
  const [heard, seen] = [await delayOfSound(sound, bob), await delayOfPicture(bob)];
  console.log(
    `| ${Server.name} | ${cost.toFixed(1)} % | ${floor.toFixed(1)} % for the encoder | 5 % ` +
      `| ${(heard - seen).toFixed(0)} ms (${heard.toFixed(0)} after ${seen.toFixed(0)}) | 80 ms |`,
  );
}

console.log('| | one core more than without sound | floor | limit | sound later than its picture | limit |');
console.log('| --- | --- | --- | --- | --- | --- |');
for (const Server of [PipeWire, PulseAudio])
  try {
    await measure(Server);
  } finally {
    for (const end of ends.splice(0).reverse()) await end();
  }
process.exit(0);
