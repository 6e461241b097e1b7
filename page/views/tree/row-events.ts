import type { SyntheticEvent } from 'react';
import type { TreeNode } from '../../contract';
import { findNode } from '../../services/tree/nodes';
import { mainStore } from '../../store';

export const within = ({ target }: SyntheticEvent, selector: string) =>
  (target instanceof Element ? target : (target as Node).parentElement)?.closest<HTMLElement>(selector) ?? null;

/** The node whose row an event came from. A true spacer takes no part in anything, nor does a row being renamed. */
export function nodeOf(event: SyntheticEvent): TreeNode | undefined {
  const node = findNode(mainStore().tree, within(event, '.tree-row')?.dataset.nodeId);
  return node?.type === 'spacer' || within(event, '.tree-rename') ? undefined : node;
}
