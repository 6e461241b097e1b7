import { type DragEvent, type MouseEvent, useRef, useState } from 'react';
import type { TreeNode } from '../../contract';
import { isMultiSelectHeld } from '../../services/keymap/hotkeys';
import {
  channelNodeId,
  clientIdOf,
  DRAGGED_CLIENT,
  findNode,
  findPerson,
  isClientNode,
  pathTo,
  personOf,
} from '../../services/tree/nodes';
import { mainStore } from '../../store';
import { isConnected } from '../../store/access';
import { nodeOf, within } from './row-events';

export type DropHint = 'top' | 'contain' | 'bottom';

const CHANNEL = 'application/x-orvane-channel';
const MODES = { top: 'before', contain: 'child', bottom: 'after' } as const;

/** In pixels. A shorter way may be a slip of the hand in a click, and would rearrange everybody's channels. */
const LEAST_WAY = 20;

const isChannel = (node: TreeNode) => node.type === 'channel' && node.id.startsWith('ch-');
const channelOf = (node: TreeNode) => (isChannel(node) ? node.id : channelNodeId(node.parentId ?? ''));

export const canBeDragged = (node: TreeNode) =>
  isChannel(node) || (isClientNode(node) && clientIdOf(node) !== undefined);

function hintFor(event: DragEvent, dragged: TreeNode, target: TreeNode): DropHint | undefined {
  if (isClientNode(dragged)) return isChannel(target) || isClientNode(target) ? 'contain' : undefined;
  if (!isChannel(target) || pathTo(mainStore().tree, target.id).some(({ id }) => id === dragged.id)) return undefined;
  const row = within(event, '.tree-row')!.getBoundingClientRect();
  const part = (event.clientY - row.top) / row.height;
  return part <= 0.25 ? 'top' : part <= 0.75 ? 'contain' : 'bottom';
}

function move(dragged: TreeNode, target: TreeNode, hint: DropHint): void {
  const store = mainStore();
  if (isChannel(dragged)) void store.moveChannelsInTree([dragged.id], target.id, MODES[hint]);
  else if (channelOf(target) !== channelOf(dragged)) {
    void store.moveClientsToChannel(store.peopleToMove(dragged), channelOf(target));
  }
}

/** Whoever has got the number of somebody who was picked up and has left isn't moved in their place. */
function asItIsNow(picked: TreeNode): TreeNode | undefined {
  const { tree } = mainStore();
  return isClientNode(picked) ? findPerson(tree, personOf(picked) ?? {}) : findNode(tree, picked.id);
}

/** Only what was picked up in this tree can be dropped in it. */
export function useDragging() {
  const [picked, setPicked] = useState<TreeNode>();
  const [over, setOver] = useState<{ id: string; hint: DropHint }>();
  const start = useRef({ x: 0, y: 0 });

  function dropAt(event: DragEvent) {
    const [dragged, target] = [picked && asItIsNow(picked), nodeOf(event)];
    const way = Math.hypot(event.clientX - start.current.x, event.clientY - start.current.y);
    if (way < LEAST_WAY) return undefined;
    const hint = isConnected() && dragged && target && hintFor(event, dragged, target);
    return hint ? { dragged, target, hint } : undefined;
  }

  function end() {
    setPicked(undefined);
    setOver(undefined);
  }

  function hover(event: DragEvent) {
    const drop = dropAt(event);
    if (drop) event.preventDefault();
    if (drop?.target.id !== over?.id || drop?.hint !== over?.hint)
      setOver(drop && { id: drop.target.id, hint: drop.hint });
  }

  const handlers = {
    onDragStart(event: DragEvent) {
      const node = nodeOf(event);
      if (!node || !canBeDragged(node) || isMultiSelectHeld(event)) return event.preventDefault();
      const [type, data] = isChannel(node)
        ? [CHANNEL, { channelId: node.id }]
        : [DRAGGED_CLIENT, { ...personOf(node), fromChannelId: channelOf(node) }];
      event.dataTransfer.setData(type, JSON.stringify({ ...data, nodeId: node.id }));
      event.dataTransfer.setData('text/plain', node.name);
      event.dataTransfer.effectAllowed = 'move';
      start.current = { x: event.clientX, y: event.clientY };
      setPicked(node);
    },
    onDragEnter: hover,
    onDragOver: hover,
    onDragLeave: () => setOver(undefined),
    onDrop(event: DragEvent) {
      event.preventDefault();
      const drop = dropAt(event);
      if (drop) move(drop.dragged, drop.target, drop.hint);
      end();
    },
    onDragEnd: end,
    /** The web view leaves its hover mark on a row that something was dragged over, until that row is put in anew. */
    onMouseOver(event: MouseEvent) {
      if (picked) end(); // of a row that went away under way nobody is told that the dragging is over
      const under = within(event, '.tree-row');
      for (const row of event.currentTarget.querySelectorAll<HTMLElement>('.tree-row:hover')) {
        if (row === under) continue;
        const hadFocus = row === document.activeElement;
        row.replaceWith(row);
        if (hadFocus) row.focus({ preventScroll: true });
      }
    },
  };
  return { draggedId: picked?.id, over, handlers };
}
