// What of the channel tree a whisper list can hold.
import type { TreeNode } from '../../contract';
import * as nodes from '../../services/tree/nodes';
import type { WhisperListTarget } from '../../services/whisper/lists';

function targetOf(node: TreeNode, serverKey: string, includeSubchannels: boolean): WhisperListTarget | undefined {
  if (nodes.isClientNode(node)) {
    const uid = nodes.uniqueIdOf(node);
    if (!uid || !serverKey || nodes.hasFlag(node, 'self')) return undefined;
    return { id: `client:${serverKey}:${uid}`, kind: 'client', label: nodes.nicknameOf(node), uid, serverKey };
  }
  const channelId = nodes.channelNumberOf(node.id);
  if (node.type !== 'channel' || !channelId || !serverKey) return undefined;
  return {
    id: `channel:${serverKey}:${channelId}`,
    kind: 'channel',
    label: nodes.channelLabel(node),
    channelId,
    serverKey,
    ...(includeSubchannels && { includeSubchannels }),
  };
}

/** The node, and on demand every channel below it. */
export function targetsOf(node: TreeNode, serverKey: string, withSubchannels = false): WhisperListTarget[] {
  const wide = withSubchannels && node.type === 'channel';
  const all = wide ? nodes.allNodes([node]).filter(({ type }) => type === 'channel') : [node];
  return all.flatMap((one) => targetOf(one, serverKey, wide) ?? []);
}

export function withTargets(targets: WhisperListTarget[], added: WhisperListTarget[]): WhisperListTarget[] {
  const known = new Set(targets.map(({ id }) => id));
  return [...targets, ...added.filter(({ id }) => !known.has(id))];
}

export const FILTERS = ['all', 'contacts', 'clients', 'channels'] as const;
export type Filter = (typeof FILTERS)[number];

interface SourceRow {
  node: TreeNode;
  depth: number;
}

export function sourceRows(tree: TreeNode[], filter: Filter, search: string): SourceRow[] {
  const wanted = search.trim().toLowerCase();
  const isShown = (node: TreeNode): boolean => {
    if (node.type === 'server') return filter === 'all' && !wanted;
    const fits = nodes.isClientNode(node)
      ? filter === 'all' || filter === 'clients'
      : node.type === 'channel' && (filter === 'all' || filter === 'channels');
    return fits && !nodes.hasFlag(node, 'self') && node.name.toLowerCase().includes(wanted);
  };
  const rows: SourceRow[] = [];
  const visit = (siblings: TreeNode[], depth: number) => {
    for (const node of siblings) {
      if (isShown(node)) rows.push({ node, depth });
      visit(node.children ?? [], depth + 1);
    }
  };
  visit(tree, 0);
  return rows;
}
