// When what the user is about to act on is gone, the menu, the question and the prompt about it end too.
import type { TreeNode } from '../contract';
import { endWith } from '../lib/endings';
import { findNode, findPerson, isClientNode, isOffline, personOf } from '../services/tree/nodes';
import { get, subscribe } from './access';

let left = new AbortController();

/** Ends when the server that is shown is lost or left, or another one is shown. */
export const serverLeft = (): AbortSignal => left.signal;

export function endAllAboutServer(): void {
  left.abort();
  left = new AbortController();
}

function isThere(node: TreeNode): boolean {
  if (node.type === 'server' || isOffline(node)) return true;
  const { tree } = get();
  return (isClientNode(node) ? findPerson(tree, personOf(node) ?? {}) : findNode(tree, node.id)) !== undefined;
}

/** The signal ends when the node has gone from the tree, or its server is left. */
export async function whileThere<T>(node: TreeNode, act: (gone: AbortSignal) => Promise<T>): Promise<T> {
  const gone = new AbortController();
  const letGo = endWith(serverLeft(), () => gone.abort());
  const wasThere = isThere(node);
  const stop = subscribe((now, before) => {
    if (wasThere && now.tree !== before.tree && !isThere(node)) gone.abort();
  });
  try {
    return await act(gone.signal);
  } finally {
    stop();
    letGo();
  }
}
