// The channel tree. It always comes whole; nodes that did not change stay the same objects, so their rows need no drawing.
import type { TreeNode } from '../contract';
import { contactBook, findContact, touchLastSeen } from '../services/contacts/contacts';
import * as nodes from '../services/tree/nodes';
import { hasRoute } from '../window/windows';
import { get, isConnected, set, tabOf } from './access';
import { NO_CHAT, reconcileChatTabs } from './chat';
import { closeVolumeOfGone, noteSeen, recomputeClientAudio, setClientLocalAudio } from './client-audio';
import { NOTHING_SELECTED, reconcileSelection } from './selection';
import { cacheTreeSoon } from './tree-cache';

export interface TalkLamp {
  talking: boolean;
  whispering: boolean;
}

export const DARK: TalkLamp = { talking: false, whispering: false };
const LAMPS = [
  DARK,
  { talking: true, whispering: false },
  { talking: false, whispering: true },
  { talking: true, whispering: true },
];
const lampOf = (talking: boolean, whispering: boolean) => LAMPS[Number(talking) + 2 * Number(whispering)];

export const NO_TREE = {
  /** Without the flags "talking" and "whispering": those are `talkLamps`. */
  tree: [] as TreeNode[],
  treeFromCache: false,
  /** The lit ones, by node id. */
  talkLamps: {} as Record<string, TalkLamp | undefined>,
};

export const treeSlice = {
  ...NO_TREE,
  collapsedTreeNodes: [] as string[],

  setTreeNodeCollapsed(id: string, collapsed: boolean): void {
    const others = get().collapsedTreeNodes.filter((other) => other !== id);
    set({ collapsedTreeNodes: collapsed ? [...others, id] : others });
  },
  collapseAllTreeChannels(): void {
    const parents = nodes
      .allNodes(get().tree)
      .filter(({ id, children }) => children?.length && id !== nodes.SERVER_NODE);
    set({ collapsedTreeNodes: parents.map(({ id }) => id) });
  },
  expandAllTreeChannels: (): void => set({ collapsedTreeNodes: [] }),
};

/** By address: on another server the same ids are other channels. */
const collapsedOn = new Map<string, string[]>();

/** The change that goes with leaving one server's tree for another's. */
export function collapsedAfter(left = '', entered = ''): Pick<typeof treeSlice, 'collapsedTreeNodes'> {
  collapsedOn.set(left, get().collapsedTreeNodes);
  return { collapsedTreeNodes: collapsedOn.get(entered) ?? [] };
}

export function takeTalking({ clientId, talking, whispering }: TalkLamp & { clientId: number }): void {
  const id = `u-${clientId}`;
  const lamp = lampOf(Boolean(talking), Boolean(whispering));
  const { [id]: old = DARK, ...others } = get().talkLamps;
  if (lamp !== old) set({ talkLamps: lamp === DARK ? others : { ...others, [id]: lamp } });
}

/** Runs over some 50,000 values for each tree of a large server, so it allocates nothing. */
function isEqual(a: unknown, b: unknown, except?: string): boolean {
  if (a === b) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false;
  if (Array.isArray(a)) {
    if (!Array.isArray(b) || a.length !== b.length) return false;
    for (let at = 0; at < a.length; at++) if (!isEqual(a[at], b[at])) return false;
    return true;
  }
  let unmatched = 0;
  for (const key in a) {
    if (key !== except && !isEqual(a[key as never], b[key as never])) return false;
    unmatched++;
  }
  for (const _ in b) unmatched--;
  return unmatched === 0;
}

const isSameList = (nodes: TreeNode[], others?: TreeNode[]) =>
  nodes.length === others?.length && nodes.every((node, at) => node === others[at]);

function withoutLamp(node: TreeNode): TreeNode {
  const flags = node.flags?.filter((flag) => flag !== 'talking' && flag !== 'whispering');
  return { ...node, flags, meta: node.meta?.talking ? { ...node.meta, talking: false } : node.meta };
}

/** What became of nodes without a lamp in or below them. The shell hands over the same objects until they change. */
const mergedAs = new WeakMap<TreeNode, TreeNode>();

/** Takes the lamps out of the nodes, and puts the old node wherever the new one equals it. */
function merge(fresh: TreeNode[], old: TreeNode[]): Pick<typeof NO_TREE, 'tree' | 'talkLamps'> {
  const talkLamps: typeof NO_TREE.talkLamps = {};
  let lit = 0;
  const mergeList = (nodes: TreeNode[], before?: TreeNode[]): TreeNode[] => {
    const merged = nodes.map(mergeUnlessKnown);
    return isSameList(merged, before) ? before! : isSameList(merged, nodes) ? nodes : merged;
  };
  const mergeUnlessKnown = (given: TreeNode): TreeNode => {
    const before = nodes.findNode(old, given.id);
    if (before && (given === before || mergedAs.get(given) === before)) return before;
    const litBefore = lit;
    const merged = mergeNode(given, before);
    if (merged !== given && lit === litBefore) mergedAs.set(given, merged);
    return merged;
  };
  const mergeNode = (given: TreeNode, before?: TreeNode): TreeNode => {
    const lamp = lampOf(nodes.hasFlag(given, 'talking'), nodes.hasFlag(given, 'whispering'));
    if (lamp !== DARK) [talkLamps[given.id], lit] = [lamp, lit + 1];
    const node = lamp === DARK ? given : withoutLamp(given);
    const children = given.children && mergeList(given.children, before?.children);
    if (children === before?.children && isEqual(node, before, 'children')) return before!;
    return children === node.children ? node : { ...node, children };
  };
  const tree = mergeList(fresh, old);
  return { tree, talkLamps: isEqual(talkLamps, get().talkLamps) ? get().talkLamps : talkLamps };
}

export function takeTree(fresh: TreeNode[]): void {
  const { tree: old, treeFromCache } = get();
  if (treeFromCache && (!isConnected() || fresh.length === 0)) return;
  if (fresh.length === 0) {
    const { selectedNodeId, selectedNodeIds } = get();
    const kept = isConnected() ? { selectedNodeId, selectedNodeIds } : NO_CHAT;
    return set({ ...NO_TREE, ...NOTHING_SELECTED, ...kept });
  }

  set({ ...merge(fresh, old), treeFromCache: false });
  const { tree } = get();
  if (!hasRoute()) noteSeen(get().activeConnectionId, { tree });
  if (tree === old && !treeFromCache) return;
  // Until a lost connection is back its tree has no channels. Whoever writes in one of their chats stays there.
  if (isConnected() && nodes.channelNodes(tree).length > 0) reconcileChatTabs(treeFromCache ? [] : old);
  recomputeClientAudio();
  reconcileSelection(old);
  closeVolumeOfGone();
  if (hasRoute()) return;
  greetContacts(treeFromCache ? [] : old);
  const tab = tabOf(get().activeConnectionId);
  if (tab && isConnected()) cacheTreeSoon(tab.address, tree);
}

/** Mutes and notes the contacts who were not in the old tree. */
export function greetContacts(old: TreeNode[]): void {
  const { tree, clientAudio, serverInfo } = get();
  const book = contactBook();
  const isNew = (node: TreeNode) => nodes.uniqueIdOf(nodes.findNode(old, node.id)) !== nodes.uniqueIdOf(node);
  const clients = nodes.clientNodes(tree);
  if (book.size === 0 || (clients.length === nodes.clientNodes(old).length && !clients.some(isNew))) return;

  const contacts = clients.filter((node) => !nodes.hasFlag(node, 'self') && findContact(nodes.uniqueIdOf(node), book));
  for (const node of contacts) {
    const clientId = nodes.clientIdOf(node) ?? 0;
    const toBeMuted = findContact(nodes.uniqueIdOf(node), book)!.ignore.mute && !clientAudio[clientId]?.muted;
    if (toBeMuted) setClientLocalAudio(clientId, { muted: true }, nodes.uniqueIdOf(node));
  }
  touchLastSeen(
    contacts.map((node) => ({ uniqueId: nodes.uniqueIdOf(node)!, nickname: nodes.nicknameOf(node) })),
    serverInfo?.name ?? tree[0].name,
  );
}
