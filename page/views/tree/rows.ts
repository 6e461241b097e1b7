import type { TreeNode } from '../../contract';
import { hasFlag, isClientNode } from '../../services/tree/nodes';
import type { ServerIconReference } from '../shared/ServerIcon';

export const ROW_HEIGHT = 24;

export interface Row {
  node: TreeNode;
  depth: number;
  /** Among its siblings, from 1: screen readers can't count rows that are not drawn. */
  position: number;
  siblings: number;
}

export function flatten(tree: TreeNode[], collapsed: ReadonlySet<string>): Row[] {
  const rows: Row[] = [];
  const add = (nodes: TreeNode[], depth: number) =>
    nodes.forEach((node, at) => {
      rows.push({ node, depth, position: at + 1, siblings: nodes.length });
      if (node.children && !collapsed.has(node.id)) add(node.children, depth + 1);
    });
  add(tree, 0);
  return rows;
}

/** A channel that acts as a spacer looks like one, but can still be joined and edited. */
export const looksLikeSpacer = (node: TreeNode) => node.type === 'spacer' || hasFlag(node, 'spacer');

export function repeatedAcross(name: string): string {
  return name && name.repeat(Math.ceil(8000 / name.length));
}

interface Circumstances {
  talking?: boolean;
  whispering?: boolean;
  locallyMuted?: boolean;
}

export function statusIconFor(node: TreeNode, { talking, whispering, locallyMuted }: Circumstances = {}): string {
  if (node.type === 'server') return 'client-server_green';
  const has = (flag: string) => hasFlag(node, flag);
  const lit = talking || has('talking') ? 'on' : 'off';
  const choices: [boolean | undefined, string][] =
    node.type === 'channel'
      ? [
          [has('full') && !has('own-channel'), 'channel_red_subscribed'],
          [has('password') && !has('own-channel'), 'channel_yellow_subscribed'],
          [true, 'channel_green_subscribed'],
        ]
      : [
          [!isClientNode(node), 'player_off'],
          [locallyMuted && !has('self'), 'input_muted_local'],
          [has('away'), 'away'],
          [has('output-muted'), 'output_muted'],
          [has('input-muted'), 'input_muted'],
          [whispering || has('whispering'), 'player_whisper'],
          [has('channel-commander'), `player_commander_${lit}`],
          [true, `player_${lit}`],
        ];
  return `client-${choices.find(([applies]) => applies)![1]}`;
}

export function trailingIconsOf({ meta }: TreeNode): ServerIconReference[] {
  return meta?.trailingIcons?.length ? meta.trailingIcons : meta?.remoteIcon ? [meta.remoteIcon] : [];
}
