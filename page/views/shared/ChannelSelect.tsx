import type { TreeNode } from '../../contract';
import { channelLabel, channelNodes, hasFlag, pathTo } from '../../services/tree/nodes';
import { Select } from '../../ui';

interface Props {
  label: string;
  /** From `useTree()`. */
  tree: TreeNode[];
  /** A channel's node id, such as "ch-7". */
  value: string;
  /** Stands first, with the value "". */
  none?: string;
  disabled?: boolean;
  mayGo?: boolean;
  onChange(channelId: string): void;
}

/** The channels of a server, in their order and set in by their depth. */
export function ChannelSelect({ label, tree, value, none, onChange, ...rest }: Props) {
  const channels = channelNodes(tree).filter((node) => !hasFlag(node, 'spacer') || node.id === value);
  const options = channels.map((node) => ({
    value: node.id,
    label: `${'\u2003'.repeat(Math.max(0, pathTo(tree, node.id).length - 2))}${channelLabel(node)}`,
  }));
  if (none !== undefined) options.unshift({ value: '', label: none });
  return <Select {...{ label, options, value, onChange }} {...rest} />;
}
