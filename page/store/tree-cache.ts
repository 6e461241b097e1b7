// The last tree of each server, shown while connecting to it.
import type { TreeNode } from '../contract';
import { asList, asRecord, readJson, TREE_CACHE_KEY, writeSetting } from '../lib/settings';
import { breath, userAtRest } from '../lib/user-rest';

const KEPT_SERVERS = 8;
const KEPT_MS = 30 * 86_400_000;
const MAX_CHARACTERS = 1_500_000;
const FIRST_PAUSE_MS = 2000;
// A server changes all day, and until the program ends the web view's journal keeps whatever replaces a large value:
// so a megabyte an hour at most.
const PAUSE_MS_PER_CHARACTER = 7;
const STRETCH_MS = 3;
const PASSING_FLAGS = ['camera-live', 'screen-live', 'recording'];

const keyOf = (address: string) => address.trim().toLowerCase();
const savedAtOf = (entry: unknown) => Number(asRecord(entry).savedAt) || 0;

function isNode(value: unknown): value is TreeNode {
  const { id, name, children } = asRecord(value);
  return typeof id === 'string' && typeof name === 'string' && asList(children).every(isNode);
}

export function readCachedTree(address: string): TreeNode[] | undefined {
  const entry = asRecord(asRecord(readJson(TREE_CACHE_KEY))[keyOf(address)]);
  const tree = asList(entry.tree);
  return tree.length > 0 && tree.every(isNode) && Date.now() - savedAtOf(entry) <= KEPT_MS ? tree : undefined;
}

/** The nodes as JSON text, in small pieces. */
function* textOf(nodes: TreeNode[]): Generator<string> {
  yield '[';
  for (const [at, { children, flags, ...node }] of nodes.entries()) {
    const own = JSON.stringify({ ...node, flags: flags?.filter((flag) => !PASSING_FLAGS.includes(flag)) });
    yield (at > 0 ? ',' : '') + (children ? `${own.slice(0, -1)},"children":` : own);
    if (!children) continue;
    yield* textOf(children);
    yield '}';
  }
  yield ']';
}

/** Leaves the page room for its frames and the user's keys. */
function pacer(): () => Promise<void> | undefined {
  let began = performance.now();
  const pause = async () => {
    await breath();
    began = performance.now();
  };
  return () => (performance.now() - began > STRETCH_MS ? pause() : undefined);
}

const notBefore = new Map<string, number>();

async function write(address: string, tree: TreeNode[]): Promise<void> {
  const pace = pacer();
  const pieces = [`{${JSON.stringify(keyOf(address))}:{"savedAt":${Date.now()},"tree":`];
  for (const piece of textOf(tree)) {
    pieces.push(piece);
    await pace();
  }
  pieces.push('}');
  // Reading and storing the whole text can't be cut into steps.
  await userAtRest();
  const others = Object.entries(asRecord(readJson(TREE_CACHE_KEY))).filter(([key]) => key !== keyOf(address));
  for (const [key, entry] of others.sort(([, a], [, b]) => savedAtOf(b) - savedAtOf(a)).slice(0, KEPT_SERVERS - 1)) {
    await pace();
    pieces.push(`,${JSON.stringify(key)}:${JSON.stringify(entry)}`);
  }
  const text = `${pieces.join('')}}`;
  notBefore.set(address, performance.now() + text.length * PAUSE_MS_PER_CHARACTER);
  await pace();
  if (text.length <= MAX_CHARACTERS) writeSetting(TREE_CACHE_KEY, text);
}

let writing = Promise.resolve();
let timer: number | undefined;
let pending: [address: string, tree: TreeNode[]] | undefined;

async function writePending(): Promise<void> {
  const due = pending;
  if (!due) return;
  await write(...due);
  if (pending?.[0] !== due[0]) return;
  // What came meanwhile waits for its own turn.
  const newer = pending === due ? undefined : pending;
  pending = undefined;
  if (newer) cacheTreeSoon(...newer);
}

export function cacheTreeSoon(address: string, tree: TreeNode[]): void {
  if (pending?.[0] !== address) {
    clearTimeout(timer);
    const pause = Math.max(FIRST_PAUSE_MS, (notBefore.get(address) ?? 0) - performance.now());
    timer = window.setTimeout(() => (writing = writing.then(writePending)), pause);
  }
  pending = [address, tree];
}
