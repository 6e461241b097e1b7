// Breaks in another program's sound while ours runs beside it, through private sound servers.
import { cpus } from 'node:os';
import { Console } from '../tests/program/console.mjs';
import { Desk, sleep, until } from '../tests/program/driver.mjs';
import { rate } from '../tests/program/soundCard.mjs';
import { PipeWire, PulseAudio } from '../tests/program/soundServers.mjs';
import { StandIn } from '../tests/program/standin.mjs';

const SECONDS = 20;
const HERTZ = 1000;

/** Each sample of a pure tone follows from the last two; where it doesn't, something is missing. */
function breaksIn(samples) {
  const factor = 2 * Math.cos((2 * Math.PI * HERTZ) / rate);
  let breaks = 0;
  let last = -Infinity;
  for (let at = 2; at < samples.length; at++) {
    if (Math.abs(samples[at] - factor * samples[at - 1] + samples[at - 2]) < 0.01) continue;
    if (at - last > rate / 50) breaks++;
    last = at;
  }
  return breaks;
}

/** Every core has something else to do: on a machine at rest nothing breaks up anyway. */
const busy = (desk) => cpus().map(() => desk.spawn('sh', ['-c', 'while :; do :; done']));

for (const Server of [PipeWire, PulseAudio]) {
  const desk = await Desk.withoutScreen();
  const server = await StandIn.start();
  try {
    const sound = new Server(desk);
    await sound.start();
    sound.play(HERTZ, 'speakers');
    await until(async () => (await sound.hears(HERTZ)) > 0.1, 'the other program');
    busy(desk);
    const measure = async (when) => {
      await sleep(3000);
      return `${breaksIn(await sound.record(SECONDS))} ${when}`;
    };
    const counts = [await measure('alone')];
    const program = new Console(desk);
    await program.invoke('voice:get-state');
    counts.push(await measure('beside the program'));
    await program.invoke('connection:connect', { address: server.address, nickname: 'Visitor' });
    await until(async () => (await program.invoke('connection:get-state')) === 'connected');
    counts.push(await measure('while it is connected'));
    desk.end(program.process);
    counts.push(await measure('afterwards'));
    console.log(`${Server.name}, breaks of another program's tone in ${SECONDS} s: ${counts.join(', ')}`);
  } finally {
    server.end();
    desk.stop();
  }
}
