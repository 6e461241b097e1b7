// What a program costs together with the web view's processes.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';

const read = (path) => readFileSync(`/proc/${path}`, 'utf8');
const sum = (numbers) => numbers.reduce((all, one) => all + one, 0);
const threadsOf = (pid) => readdirSync(`/proc/${pid}/task`).map((id) => `${pid}/task/${id}`);

export function family(pid) {
  const children = threadsOf(pid).flatMap((thread) => read(`${thread}/children`).split(' ').filter(Boolean));
  return [pid, ...children.flatMap(family)];
}

/** In MiB; shared pages count in proportion. */
export const memoryOf = (pids) => sum(pids.map((pid) => /^Pss: +(\d+)/m.exec(read(`${pid}/smaps_rollup`))[1] / 1024));

export const threadNamed = (pid, name) => threadsOf(pid).find((thread) => read(`${thread}/comm`).trim() === name);

/** Of processes or threads, in per cent of one core; one that ends meanwhile counts for nothing. */
export async function loadOf(tasks, seconds = 10) {
  const ticksOf = (task) => sum(read(`${task}/stat`).split(') ').at(-1).split(' ').slice(11, 13).map(Number));
  const lives = (task) => existsSync(`/proc/${task}/stat`);
  const before = tasks.map((task) => lives(task) && ticksOf(task));
  await sleep(seconds * 1000);
  return tasks.map((task, at) => (lives(task) ? (ticksOf(task) - before[at]) / seconds : 0));
}

export const median = (numbers) => [...numbers].sort((a, b) => a - b)[numbers.length >> 1];
export { sum };
