// What clicks and keys on a row mean.
import { type KeyboardEvent, type MouseEvent } from 'react';
import { orvaneSend } from '../../bridge';
import type { TreeNode } from '../../contract';
import { clamp } from '../../lib/numbers';
import { handleContextAction } from '../../menus/actions';
import { showTreeBackgroundMenu, showTreeMenu } from '../../menus/tree-menus';
import { isMultiSelectHeld } from '../../services/keymap/hotkeys';
import { hasFlag, isClientNode } from '../../services/tree/nodes';
import { mainStore } from '../../store';
import { here, isConnected } from '../../store/access';
import { pushError } from '../../store/event-log';
import { indexAfterKey } from '../../ui';
import { keysOutAndIn } from '../../ui/keys';
import { nodeOf, within } from './row-events';
import type { Row } from './rows';

const isCollapsed = (node: TreeNode) => mainStore().collapsedTreeNodes.includes(node.id);

function open(node: TreeNode): void {
  if (!isConnected()) return;
  if (node.type === 'channel') mainStore().joinChannel(node.id).catch(pushError);
  else if (isClientNode(node) && !hasFlag(node, 'self')) void handleContextAction('user.chat', node, here());
}

function choose(node: TreeNode, event: MouseEvent | KeyboardEvent, rename: (id: string) => void): void {
  const store = mainStore();
  // Some window managers keep Alt with a click for themselves; and Ctrl is what people know from lists.
  const isFurther = isMultiSelectHeld(event) || event.ctrlKey;
  if (isConnected() && isClientNode(node) && isFurther) store.toggleNodeSelection(node.id);
  else if (isConnected() && hasFlag(node, 'self') && store.selectedNodeId === node.id) rename(node.id);
  else void store.selectNode(node.id, node.type);
}

export function pointerActions(rename: (id: string) => void, swallowsClick: () => boolean) {
  const nodeUnder = (event: MouseEvent) => (within(event, '.tree-expander:not(.empty)') ? undefined : nodeOf(event));

  return {
    onClick(event: MouseEvent) {
      const node = nodeOf(event);
      if (swallowsClick() || !node) return;
      if (!nodeUnder(event)) return mainStore().setTreeNodeCollapsed(node.id, !isCollapsed(node));
      choose(node, event, rename);
    },
    onDoubleClick(event: MouseEvent) {
      const node = nodeUnder(event);
      if (node) open(node);
    },
    onAuxClick(event: MouseEvent) {
      const node = event.button === 1 && isConnected() && nodeOf(event);
      if (!node) return;
      if (isClientNode(node)) void handleContextAction(`${node.type}.connectionInfo`, node, here());
      else if (node.type === 'channel') {
        orvaneSend('app:open-channel-files-window', { channelId: node.id, channelName: node.name, ...here() });
      }
    },
    onContextMenu(event: MouseEvent) {
      if (within(event, '.tree-rename')) return;
      event.preventDefault();
      const node = nodeOf(event);
      if (node) void showTreeMenu(node, event.clientX, event.clientY);
      else if (!within(event, '.tree-row')) void showTreeBackgroundMenu(event.clientX, event.clientY);
    },
  };
}

interface Keyboard {
  rows: Row[];
  rowsInView: number;
  moveTo(id: string): void;
  rename(id: string): void;
}

/** The arrows only move the focus: selecting asks the server, so that is left to the space bar. */
export function onTreeKey(event: KeyboardEvent, { rows, rowsInView, moveTo, rename }: Keyboard): void {
  const at = rows.findIndex(({ node }) => node.id === (event.target as HTMLElement).dataset.nodeId);
  if (at < 0) return;
  const { node } = rows[at];
  const parent = Boolean(node.children?.length);
  const go = (index: number) => moveTo(rows[clamp(index, 0, rows.length - 1)].node.id);
  const fold = (collapsed: boolean) => mainStore().setTreeNodeCollapsed(node.id, collapsed);
  const [outward, inward] = keysOutAndIn();
  const actions: Record<string, () => unknown> = {
    [outward]: () => parent && !isCollapsed(node) && fold(true),
    [inward]: () => parent && isCollapsed(node) && fold(false),
    PageUp: () => go(at - rowsInView),
    PageDown: () => go(at + rowsInView),
    Enter: () => open(node),
    ' ': () => node.type !== 'spacer' && choose(node, event, rename),
    F2: () => isConnected() && hasFlag(node, 'self') && rename(node.id),
  };
  const next = indexAfterKey(event, at, rows.length);
  if (next !== undefined) go(next);
  else if (Object.hasOwn(actions, event.key)) actions[event.key]();
  else return;
  event.preventDefault();
}
