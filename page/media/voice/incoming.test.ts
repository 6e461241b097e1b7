import { afterEach, expect, test, vi } from 'vitest';
import { DEFAULT_CLIENT_AUDIO } from '../../services/audio/client-audio';
import { IncomingVoice } from './incoming';
import type { Opus } from './opus';

afterEach(() => void vi.restoreAllMocks());

const MADE_UP = -1;
const UNREADABLE = 255;
const frameOf = (mark: number) => new Float32Array(960).fill(mark);

/** Plays packets that arrive at these milliseconds. Answers when each piece sounds: a packet's number, or "~". */
function heard(arrivals: number[], { latencyMs = 100, unreadable = -1 } = {}): string[] {
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  const pieces: string[] = [];
  const context = {
    get currentTime() {
      return now / 1000;
    },
    createGain: () => ({ gain: {}, connect() {} }),
    createBuffer: (_channels: number, length: number, rate: number) => ({
      duration: length / rate,
      copyToChannel([mark]: Float32Array) {
        Object.assign(this, { mark });
      },
    }),
    createBufferSource: () => ({
      buffer: { mark: 0 },
      connect() {},
      start(at: number) {
        pieces.push(`${this.buffer.mark === MADE_UP ? '~' : this.buffer.mark}@${Math.round(at * 1000)}`);
      },
    }),
  };
  const decoder = {
    decode: ([mark]: Uint8Array) => (mark === UNREADABLE ? undefined : frameOf(mark!)),
    conceal: () => frameOf(MADE_UP),
  };
  const voice = new IncomingVoice(context as unknown as AudioContext, decoder as unknown as Opus);
  voice.apply({ ...DEFAULT_CLIENT_AUDIO, latencyMs });
  arrivals.forEach((at, packet) => {
    now = at;
    voice.receive(Uint8Array.of(packet === unreadable ? UNREADABLE : packet));
  });
  return pieces;
}

const steadily = (count: number, from = 0) => Array.from({ length: count }, (_, at) => from + 20 * at);

test('a voice begins once enough of it is there, and then leaves no gap however unevenly its packets come', () => {
  expect(heard(steadily(4))).toEqual([]);
  expect(heard([0, 20, 40, 60, 80, 190, 190, 190, 191, 192])).toEqual(
    steadily(10, 120).map((at, packet) => `${packet}@${at}`),
  );
  expect(heard([0, 20], { latencyMs: 40 })).toEqual(['0@60', '1@80']);
});

test('what is missing is made up for 60 ms at most, and after half a second the voice begins anew', () => {
  const after = (...late: number[]) => heard([...steadily(5), ...late]).slice(5);
  expect(after(250)).toEqual(['~@265', '~@285', '5@305']);
  expect(after(400)).toEqual(['~@415', '~@435', '~@455', '5@475']);
  expect(after(...steadily(4, 700))).toEqual([]);
  expect(after(...steadily(5, 700))).toEqual(['5@820', '6@840', '7@860', '8@880', '9@900']);
  expect(heard(steadily(5), { unreadable: 2 })).toEqual(['0@120', '1@140', '~@160', '3@180', '4@200']);
});

test('after a burst the voice is as near again as before', () => {
  const pieces = heard([...steadily(5), ...Array<number>(40).fill(100), ...steadily(20, 120)]);
  expect(pieces.length).toBeLessThan(30);
  expect(pieces.at(-1)).toBe('64@580');
});
