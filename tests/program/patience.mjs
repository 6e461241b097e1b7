// Counts only the time in which the programs under test could run: on a busy machine they wait for a processor, and a
// clock would call them stuck.
import { readFileSync, readdirSync } from 'node:fs';

const read = (path) => {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return ''; // it has ended meanwhile
  }
};

/** The threads of all processes that descend from these sessions' leaders. */
function threadsOf(leaders) {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .filter((process) => {
      const [, , , session] = read(`/proc/${process}/stat`)
        .replace(/^.*\) /s, '')
        .split(' ');
      return leaders.has(Number(session));
    })
    .flatMap((process) => {
      try {
        return readdirSync(`/proc/${process}/task`).map((thread) => `/proc/${process}/task/${thread}/schedstat`);
      } catch {
        return [];
      }
    });
}

export class Patience {
  #waited = new Map(); // milliseconds that each thread has stood ready without a processor
  #seen = Date.now();

  /** `leaders` answers the process ids of the programs' session leaders, as `spawn` with `detached` makes them. */
  constructor(limit, leaders) {
    this.left = limit;
    this.leaders = leaders;
  }

  /** Whether to go on. Looks once a second, since it reads a file for each thread. */
  holds() {
    const passed = Date.now() - this.#seen;
    if (passed < 1000) return this.left > passed;
    this.#seen += passed;
    let heldUp = 0;
    const waited = new Map();
    for (const thread of threadsOf(new Set(this.leaders()))) {
      const sum = Number(read(thread).split(' ')[1] ?? 0) / 1e6;
      waited.set(thread, sum);
      heldUp = Math.max(heldUp, sum - (this.#waited.get(thread) ?? sum));
    }
    this.#waited = waited;
    this.left -= passed - Math.min(heldUp, passed);
    return this.left > 0;
  }
}
