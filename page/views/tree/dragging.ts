import { type DragEvent, type RefObject, useEffect, useRef, useState } from 'react';
import type { Person, TreeNode, Visit } from '../../contract';
import { isMultiSelectHeld } from '../../services/keymap/hotkeys';
import * as nodes from '../../services/tree/nodes';
import { mainStore } from '../../store';
import { here, isConnected, isShown } from '../../store/access';
import { nodeOf } from './row-events';
import { type Row, ROW_HEIGHT } from './rows';

export type DropHint = 'top' | 'contain' | 'bottom';

const CHANNEL = 'application/x-orvane-channel';
const MODES = { top: 'before', contain: 'child', bottom: 'after' } as const;

/** In pixels. A shorter way is a slip of the hand in a click, and would rearrange everybody's channels. */
const LEAST_WAY = 20;

/** So near to its upper or lower edge the tree scrolls, at first slowly. */
const EDGE = 1.5 * ROW_HEIGHT;
const STEP_MS = 40;
const stepAfter = (steps: number) => Math.min(steps, 60) / 2;

const isChannel = (node: TreeNode) => node.type === 'channel' && node.id.startsWith('ch-');
const channelOf = (node: TreeNode) => (isChannel(node) ? node.id : nodes.channelNodeId(node.parentId ?? ''));

export const canBeDragged = (node: TreeNode) =>
  isChannel(node) || (nodes.isClientNode(node) && nodes.clientIdOf(node) !== undefined);

/** `part` is how far down the target's row the pointer is, from 0 to 1. */
function hintFor(part: number, dragged: TreeNode, target: TreeNode): DropHint | undefined {
  const headings = [dragged, target].filter((node) => nodes.hasFlag(node, 'spacer'));
  if (nodes.isClientNode(dragged))
    return nodes.isClientNode(target) || (isChannel(target) && !headings.length) ? 'contain' : undefined;
  if (!isChannel(target) || nodes.pathTo(mainStore().tree, target.id).some(({ id }) => id === dragged.id))
    return undefined;
  if (!headings.length) return part <= 0.25 ? 'top' : part <= 0.75 ? 'contain' : 'bottom';
  // A heading is one only at the top level, and has nothing below it.
  return target.parentId !== nodes.SERVER_NODE ? undefined : part <= 0.5 ? 'top' : 'bottom';
}

function move(dragged: TreeNode, target: TreeNode, hint: DropHint, at: Visit): void {
  const store = mainStore();
  if (isChannel(dragged)) return void store.moveChannelsInTree([dragged.id], target.id, MODES[hint]);
  const to = channelOf(target);
  // Back where they still are, they take nobody along who is elsewhere.
  const isComing = (person: Person) =>
    to !== channelOf(dragged) || nodes.findPerson(store.tree, person)?.parentId === to;
  void store.moveClientsToChannel(store.peopleToMove(dragged).filter(isComing), to, at);
}

/** Whoever has got the number of somebody who was picked up and has left isn't moved in their place. */
function asItIsNow(picked: TreeNode): TreeNode | undefined {
  const { tree } = mainStore();
  return nodes.isClientNode(picked)
    ? nodes.findPerson(tree, nodes.personOf(picked) ?? {})
    : nodes.findNode(tree, picked.id);
}

interface Point {
  clientX: number;
  clientY: number;
}

const between = (one: Point, other: Point) => Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY);

interface Mark {
  id: string;
  /** Without one it is a click after all: the pointer has hardly moved, or is back where it began. */
  hint?: DropHint;
  /** Where the pointer was, and the row. */
  at: Point;
  row: number;
}

/**
 * Only what was picked up in this tree can be dropped in it. Meanwhile its rows don't hear of the pointer: they may be
 * scrolled away beneath it, and the web view would tell nobody of a drop on one that is gone.
 */
export function useDragging(list: RefObject<HTMLElement>, rows: Row[]) {
  const [picked, setPicked] = useState<{ node: TreeNode; at: Visit }>();
  // Not from the start: the web view begins no drag of what the pointer can't hit.
  const [isUnderWay, setUnderWay] = useState(false);
  const [over, setOver] = useState<Mark>();
  const marked = useRef<Mark>();
  const start = useRef({ clientX: 0, clientY: 0 });
  const pointer = useRef<Point>();

  const draggedNow = () => (picked && isShown(picked.at) && isConnected() ? asItIsNow(picked.node) : undefined);

  function markAt(at: Point): Mark | undefined {
    const dragged = draggedNow();
    if (!dragged) return undefined;
    const place = (at.clientY - list.current!.getBoundingClientRect().top) / ROW_HEIGHT;
    const row = Math.floor(place);
    const target = rows[row]?.node;
    if (between(at, start.current) < LEAST_WAY || target?.id === dragged.id) return { id: dragged.id, at, row };
    const hint = target && hintFor(place % 1, dragged, target);
    return hint && { id: target.id, hint, at, row };
  }

  /** People come and go, and other rows come under a hand that rests. What was marked stays so until it goes on. */
  const hasMovedAway = ({ id, hint, at, row }: Mark, pointer: Point) =>
    hint !== undefined && rows[row]?.node.id !== id && between(at, pointer) < ROW_HEIGHT / 2;

  function end() {
    pointer.current = undefined;
    setPicked(undefined);
    setUnderWay(false);
    setOver((marked.current = undefined));
  }

  function mark(at: Point) {
    if (marked.current && hasMovedAway(marked.current, at)) return true;
    const next = (marked.current = markAt(at));
    if (next?.id !== over?.id || next?.hint !== over?.hint) setOver(next);
    return next !== undefined;
  }

  function hover(event: DragEvent) {
    pointer.current = { clientX: event.clientX, clientY: event.clientY };
    setUnderWay(picked !== undefined);
    if (mark(event)) event.preventDefault();
  }

  // The web view tells of no movement while the pointer rests.
  const scroll = useRef<(steps: number) => boolean>(() => false);
  scroll.current = (steps) => {
    const frame = list.current!.parentElement!;
    const { top, bottom } = frame.getBoundingClientRect();
    const y = pointer.current?.clientY ?? NaN;
    const direction = y < top + EDGE ? -1 : y > bottom - EDGE ? 1 : 0;
    frame.scrollTop += direction * stepAfter(steps);
    if (direction) mark(pointer.current!);
    return direction !== 0;
  };
  useEffect(() => {
    if (!picked) return;
    let steps = 0;
    const timer = setInterval(() => (steps = scroll.current(steps) ? steps + 1 : 0), STEP_MS);
    return () => clearInterval(timer);
  }, [picked]);

  const handlers = {
    onDragStart(event: DragEvent) {
      const node = nodeOf(event);
      if (!node || !canBeDragged(node) || isMultiSelectHeld(event)) return event.preventDefault();
      const [type, data] = isChannel(node)
        ? [CHANNEL, { channelId: node.id }]
        : [nodes.DRAGGED_CLIENT, { ...nodes.personOf(node), fromChannelId: channelOf(node) }];
      event.dataTransfer.setData(type, JSON.stringify({ ...data, nodeId: node.id }));
      event.dataTransfer.setData('text/plain', node.name);
      event.dataTransfer.effectAllowed = 'move';
      start.current = { clientX: event.clientX, clientY: event.clientY };
      setPicked({ node, at: here() });
    },
    onDragEnter: hover,
    onDragOver: hover,
    onDragLeave() {
      pointer.current = undefined;
      setOver((marked.current = undefined));
    },
    onDrop(event: DragEvent) {
      event.preventDefault();
      const dragged = draggedNow();
      const { id, hint } = marked.current ?? {};
      const target = rows.find(({ node }) => node.id === id)?.node;
      if (dragged && target && hint) move(dragged, target, hint, picked!.at);
      else if (dragged && target) list.current!.querySelector<HTMLElement>('.tree-row.dragging')?.click();
      end();
    },
    onDragEnd: end,
    /** Of a row that went away under way nobody is told that the dragging is over. */
    onMouseOver: () => picked && end(),
  };
  return { draggedId: picked?.node.id, isUnderWay, over, handlers };
}
