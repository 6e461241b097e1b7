import { rate } from '../../tests/program/soundCard.mjs';

/** Collects the times at which beats begin in a sound that comes in pieces; the end of each piece has just sounded. */
export class Beats {
  times = [];
  silence = 0;

  take(samples, now = performance.now()) {
    samples.forEach((sample, at) => {
      if (Math.abs(sample) < 0.05) return void this.silence++;
      if (this.silence > rate / 3) this.times.push(now - (1000 * (samples.length - at)) / rate);
      this.silence = 0;
    });
  }

  /** How much later each of them is heard there, in ms. */
  delaysTo(there) {
    return this.times.flatMap((time) => there.times.find((it) => it > time && it < time + 900) - time || []);
  }
}

/** Pieces of 16 bits each, as samples at full scale ±1. */
export async function* samplesOf(pieces) {
  let odd = Buffer.alloc(0);
  for await (const piece of pieces) {
    const bytes = Buffer.concat([odd, piece]);
    odd = bytes.subarray(bytes.length & ~1);
    yield Array.from({ length: bytes.length >> 1 }, (_, at) => bytes.readInt16LE(2 * at) / 32768);
  }
}
