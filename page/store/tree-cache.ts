// The last tree of each server, shown while connecting to it.
import type { TreeNode } from '../contract';
import { asList, asRecord, readJson, TREE_CACHE_KEY, writeSetting } from '../services/settings';

const KEPT_SERVERS = 8;
const KEPT_MS = 30 * 86_400_000;
const MAX_CHARACTERS = 1_500_000;
const WRITE_PAUSE_MS = 2000;
// Writing a large tree blocks the page noticeably, and a large server changes all the time.
const LARGE_CHARACTERS = 200_000;
const LARGE_PAUSE_MS = 120_000;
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

function atRest(node: TreeNode): TreeNode {
  return {
    ...node,
    flags: node.flags?.filter((flag) => !PASSING_FLAGS.includes(flag)),
    children: node.children?.map(atRest),
  };
}

let largeAddress: string | undefined;

function write(address: string, tree: TreeNode[]): void {
  const all = {
    ...asRecord(readJson(TREE_CACHE_KEY)),
    [keyOf(address)]: { savedAt: Date.now(), tree: tree.map(atRest) },
  };
  const newest = Object.entries(all).sort(([, a], [, b]) => savedAtOf(b) - savedAtOf(a));
  const text = JSON.stringify(Object.fromEntries(newest.slice(0, KEPT_SERVERS)));
  largeAddress = text.length > LARGE_CHARACTERS ? address : undefined;
  if (text.length <= MAX_CHARACTERS) writeSetting(TREE_CACHE_KEY, text);
}

let timer: number | undefined;
let pending: [address: string, tree: TreeNode[]] | undefined;

export function cacheTreeSoon(address: string, tree: TreeNode[]): void {
  if (pending?.[0] !== address) {
    clearTimeout(timer);
    timer = window.setTimeout(
      () => {
        write(...pending!);
        pending = undefined;
      },
      address === largeAddress ? LARGE_PAUSE_MS : WRITE_PAUSE_MS,
    );
  }
  pending = [address, tree];
}
