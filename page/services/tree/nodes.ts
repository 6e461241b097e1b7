// Reading the channel tree. Trees never change, so each is indexed once, when it is first asked about.
import type { Person, TreeNode } from '../../contract';

export const SERVER_NODE = 'server-root';
/** How a client that is dragged goes to another window: a JSON object with its "nodeId". */
export const DRAGGED_CLIENT = 'application/x-orvane-client';

export const hasFlag = (node: TreeNode | null | undefined, flag: string) => node?.flags?.includes(flag) ?? false;
export const isClientNode = (node: TreeNode | null | undefined) => node?.type === 'user' || node?.type === 'bot';
export const uniqueIdOf = (node: TreeNode | null | undefined) => node?.meta?.uid?.trim() || undefined;
export const nicknameOf = (node: TreeNode) => node.meta?.nickname || node.name;
/** As the tree shows it: "Play" for the spacer "[cspacer]Play". One that shows nothing keeps the name that it has. */
export const channelLabel = ({ name, meta }: TreeNode) => (name.trim() ? name : meta?.rawName || name);

export function positiveInteger(value: unknown): number | undefined {
  const number = typeof value === 'string' ? Number(value) : value;
  return typeof number === 'number' && Number.isInteger(number) && number > 0 ? number : undefined;
}

export function clientIdOf(node: Pick<TreeNode, 'id' | 'meta'>): number | undefined {
  return positiveInteger(node.meta?.clid) ?? positiveInteger(node.id.replace(/^[ub]-/, ''));
}

/** Made up for somebody who was named and has left. */
export const isOffline = (node: TreeNode) => hasFlag(node, 'offline') || node.meta?.offline === true;

/** Whom a node means, for whatever is done to them. Nobody, for one who has left: the number may be another's by now. */
export function personOf(node: TreeNode): Person | undefined {
  const clientId = isOffline(node) ? undefined : clientIdOf(node);
  return clientId ? { clientId, clientUniqueId: uniqueIdOf(node), nickname: nicknameOf(node) } : undefined;
}

/** "ch-7" for "ch-7", "c-7" and 7. */
export const channelNodeId = (id: string | number) => `ch-${String(id).replace(/^ch?-/, '')}`;
/** 7 for "ch-7", "c-7" and "7". */
export const channelNumberOf = (nodeId: string) => positiveInteger(nodeId.replace(/^ch?-/, ''));

export function isBotCandidate(node: TreeNode): boolean {
  return (
    node.type === 'bot' ||
    (node.type === 'user' && /musicbot|(^|[^a-z])bot($|[^a-z])/.test(nicknameOf(node).toLowerCase()))
  );
}

interface Index {
  byId: Map<string, TreeNode>;
  parentById: Map<string, TreeNode>;
  nodes: TreeNode[];
  clients: TreeNode[];
  own?: TreeNode;
  /** Made when it is first needed: every message of a chat asks for its author. */
  byUniqueId?: Map<string | undefined, TreeNode>;
}

const indexes = new WeakMap<TreeNode[], Index>();

function indexOf(tree: TreeNode[]): Index {
  const known = indexes.get(tree);
  if (known) return known;
  const index: Index = { byId: new Map(), parentById: new Map(), nodes: [], clients: [] };
  const visit = (node: TreeNode, parent?: TreeNode) => {
    index.byId.set(node.id, node);
    index.nodes.push(node);
    if (parent) index.parentById.set(node.id, parent);
    if (isClientNode(node)) index.clients.push(node);
    if (hasFlag(node, 'self')) index.own ??= node;
    for (const child of node.children ?? []) visit(child, node);
  };
  for (const root of tree) visit(root);
  indexes.set(tree, index);
  return index;
}

/** In the order in which they are shown. */
export const allNodes = (tree: TreeNode[]): readonly TreeNode[] => indexOf(tree).nodes;
export const clientNodes = (tree: TreeNode[]): readonly TreeNode[] => indexOf(tree).clients;
export const channelNodes = (tree: TreeNode[]) => allNodes(tree).filter((node) => node.type === 'channel');
export const findNode = (tree: TreeNode[], id: string | null | undefined) => indexOf(tree).byId.get(id ?? '');
export const parentOf = (tree: TreeNode[], id: string) => indexOf(tree).parentById.get(id);
export const ownNode = (tree: TreeNode[]) => indexOf(tree).own;

export function ownChannelId(tree: TreeNode[]): string | undefined {
  const parentId = ownNode(tree)?.parentId;
  return parentId ? channelNodeId(parentId) : undefined;
}

/** By its number; nothing when the tree has no such channel. */
export function channelNameIn(tree: TreeNode[], channelId: number): string | undefined {
  const node = findNode(tree, channelNodeId(channelId));
  return node && channelLabel(node);
}

export function findClient(tree: TreeNode[], clientId: number | undefined): TreeNode | undefined {
  return findNode(tree, `u-${clientId}`) ?? findNode(tree, `b-${clientId}`);
}

export function findClientByUniqueId(tree: TreeNode[], uniqueId: string): TreeNode | undefined {
  const index = indexOf(tree);
  index.byUniqueId ??= new Map(index.clients.toReversed().map((node) => [uniqueIdOf(node), node]));
  return index.byUniqueId.get(uniqueId);
}

/** Under whatever number they have by now. */
export function findPerson(tree: TreeNode[], { clientId, clientUniqueId }: Partial<Person>): TreeNode | undefined {
  const holder = findClient(tree, clientId);
  if (holder && (!clientUniqueId || (uniqueIdOf(holder) ?? clientUniqueId) === clientUniqueId)) return holder;
  return clientUniqueId ? findClientByUniqueId(tree, clientUniqueId) : undefined;
}

/** From the server down to the node itself; empty for an unknown id. */
export function pathTo(tree: TreeNode[], id: string): TreeNode[] {
  const path: TreeNode[] = [];
  for (let node = findNode(tree, id); node; node = parentOf(tree, node.id)) path.unshift(node);
  return path;
}
