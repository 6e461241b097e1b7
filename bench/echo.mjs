// How much of what its speakers play the released program keeps from others, beside what its library does alone.
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { build, Desk } from '../tests/program/driver.mjs';
import { StandIn } from '../tests/program/standin.mjs';
import { decibels, listenForEchoes, PIECE_SECONDS } from '../tests/released/echo.mjs';
import { median } from './support/processes.mjs';

const PIECES = 5;
const LIMIT = 30;

const alone = execFileSync(join(build, 'bench-canceller'), { encoding: 'utf8' });
const floorAt = (airMs) => Number(new RegExp(`, ${airMs} ms of air: (-?\\d+)`).exec(alone)[1]);

const [desk, server] = [await Desk.start(), await StandIn.start()];
try {
  const echoes = await listenForEchoes(desk, server);
  const take = async (count, how) => {
    const pieces = [];
    for await (const energy of echoes(how)) if (pieces.push(energy) === count) break;
    return pieces;
  };
  console.log(`| air | taken away after ${PIECE_SECONDS} s | floor: the library alone | limit |`);
  console.log('| --- | --- | --- | --- |');
  for (const airMs of [5, 30, 60]) {
    const whole = median(await take(3, { airMs, isCancelled: false }));
    const taken = (await take(PIECES, { airMs, isCancelled: true })).map((rest) => decibels(whole, rest));
    console.log(`| ${airMs} ms | ${median(taken)} dB (${taken.join(', ')}) | ${floorAt(airMs)} dB | ${LIMIT} dB |`);
  }
} finally {
  server.end();
  desk.stop();
}
