// A microphone and speakers for one program, made of files: Program.start(desk, { env: card.env }).
import { execFileSync } from 'node:child_process';
import {
  closeSync,
  existsSync,
  fstatSync,
  mkdtempSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { build, root, until } from './driver.mjs';

export const rate = 48_000;
const bytesPerFrame = 4;
const FAULT_FILES = ['microphone.fault', 'speakers.fault'];

/** The tone's highest amplitude in any 20 ms; a loaded machine leaves gaps in between. Multiples of 50 Hz fit. */
export function loudness(samples, hertz) {
  const length = rate / 50;
  let most = 0;
  for (let start = 0; start + length <= samples.length; start += length) {
    let [real, imaginary] = [0, 0];
    for (let at = 0; at < length; at++) {
      real += samples[start + at] * Math.cos((2 * Math.PI * hertz * at) / rate);
      imaginary += samples[start + at] * Math.sin((2 * Math.PI * hertz * at) / rate);
    }
    most = Math.max(most, (2 * Math.hypot(real, imaginary)) / length);
  }
  return most;
}

export class SoundCard {
  forgotten = 0;

  constructor(desk) {
    this.folder = mkdtempSync(join(desk.home, 'sound-'));
    this.env = {
      ALSA_CONFIG_PATH: join(root, 'tests/sound_card/asound.conf'),
      ALSA_PLUGIN_DIR: join(build, 'alsa'),
      YORN_SOUND_CARD: this.folder,
    };
  }

  /** The microphone hears this sound file, over and over. `effects` are sox's. */
  play(file, ...effects) {
    const next = join(this.folder, 'next.wav');
    execFileSync('sox', ['-D', file, '-r', rate, '-c', 1, '-b', 16, '-e', 'signed', next, ...effects]);
    renameSync(next, join(this.folder, 'microphone.wav'));
  }

  playTone(hertz) {
    this.play('-n', 'synth', 1, 'sine', hertz, 'vol', 0.4);
  }

  fallSilent() {
    rmSync(join(this.folder, 'microphone.wav'), { force: true });
  }

  /** Neither device can be opened, as without a sound server. */
  unplug() {
    for (const file of FAULT_FILES) writeFileSync(join(this.folder, file), 'ENODEV');
  }

  plugIn() {
    for (const file of FAULT_FILES) rmSync(join(this.folder, file));
  }

  /** What the left speaker has played since `forget`, at full scale ±1. */
  heard() {
    const name = join(this.folder, 'speakers.raw');
    if (!existsSync(name)) return new Float32Array();
    const file = openSync(name);
    const length = Math.floor(fstatSync(file).size / bytesPerFrame) - this.forgotten;
    const bytes = Buffer.alloc(length * bytesPerFrame);
    readSync(file, bytes, 0, bytes.length, this.forgotten * bytesPerFrame);
    closeSync(file);
    return Float32Array.from({ length }, (_, at) => bytes.readInt16LE(at * bytesPerFrame) / 32768);
  }

  /** What it answers isn't heard again. */
  take() {
    const samples = this.heard();
    this.forgotten += samples.length;
    return samples;
  }

  forget() {
    this.take();
  }

  loudness(hertz) {
    return loudness(this.heard(), hertz);
  }

  hearsTone(hertz) {
    return until(() => this.loudness(hertz) > 0.1, `${hertz} Hz from the speakers`);
  }
}
