// From mouth to ear through private sound servers, with a period of 1024 frames, and the silences in what is heard.
import { Console } from '../tests/program/console.mjs';
import { Desk, sleep, until } from '../tests/program/driver.mjs';
import { rate } from '../tests/program/soundCard.mjs';
import { PipeWire, PulseAudio } from '../tests/program/soundServers.mjs';
import { StandIn } from '../tests/program/standin.mjs';
import { Beats, samplesOf } from './support/beats.mjs';
import { median } from './support/processes.mjs';

const HERTZ = 1000;
const SECONDS = 20;
const LIMIT = 190;

async function delay(sound) {
  const stop = sound.play(HERTZ, 'mouth', 200);
  const [mouth, ear] = [new Beats(), new Beats()];
  const listening = [
    [mouth, 'mouth'],
    [ear, 'speakers'],
  ].map(async ([beats, sink]) => {
    for await (const samples of samplesOf(sound.listen({ sink, latencyMs: 40 }))) {
      beats.take(samples);
      if (beats.times.length > SECONDS) break;
    }
  });
  await Promise.all(listening);
  stop();
  return median(mouth.delaysTo(ear));
}

/** In a steady tone that is played there, in ms. */
async function silences(sound, where) {
  const stop = sound.play(HERTZ, where);
  await sleep(3000);
  const samples = await sound.record(SECONDS);
  stop();
  const length = rate / HERTZ;
  let quiet = 0;
  for (let at = 0; at < samples.length; at += length)
    quiet += samples.subarray(at, at + length).every((sample) => Math.abs(sample) < 0.05);
  return quiet;
}

console.log(`| | mouth to ear | limit | silences in ${SECONDS} s | floor: another program's |`);
console.log('| --- | --- | --- | --- | --- |');
for (const Server of [PipeWire, PulseAudio]) {
  const [desk, server] = [await Desk.withoutScreen(), await StandIn.start()];
  try {
    const sound = new Server(desk);
    await sound.start();
    if (Server === PipeWire) sound.setQuantum(1024);
    for (const nickname of ['Listener', 'Speaker']) {
      const program = new Console(desk);
      await program.invoke('voice:set-voice-activation', { enabled: false, pushToTalk: false, threshold: 50 });
      await program.invoke('connection:connect', { address: server.address, nickname });
      await until(async () => (await program.invoke('connection:get-state')) === 'connected');
      if (nickname === 'Listener') await program.invoke('voice:set-muted', true);
    }
    await sleep(2000);
    const way = (await delay(sound)).toFixed(0);
    const [own, floor] = [await silences(sound, 'mouth'), await silences(sound, 'speakers')];
    console.log(`| ${Server.name} | ${way} ms | ${LIMIT} ms | ${own} ms | ${floor} ms |`);
  } finally {
    server.end();
    desk.stop();
  }
}
process.exit(0);
