// The core without windows, as a process of its own: page calls in, answers and events out.
import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { build } from './driver.mjs';

export class Console {
  waiting = new Map();
  /** The newest payload of each event. */
  events = new Map();

  constructor(desk, env = {}) {
    this.env = { ORVANE_YORN_DATA: mkdtempSync(join(desk.home, 'data-')), ...env };
    this.process = desk.spawn(join(build, 'yorn-console'), [], this.env);
    createInterface(this.process.stdout).on('line', (text) => this.take(JSON.parse(text)));
  }

  take(line) {
    const answer = this.waiting.get(line.id);
    if (answer) answer(line);
    else if (line.event) this.events.set(line.event, line.args?.[0]);
  }

  async invoke(channel, payload = null) {
    const id = this.waiting.size + 1;
    const line = await new Promise((answer) => {
      this.waiting.set(id, answer);
      this.process.stdin.write(`${JSON.stringify({ id, channel, payload })}\n`);
    });
    if (line.error !== undefined) throw new Error(`${channel}: ${line.error}`);
    return line.answer;
  }
}
