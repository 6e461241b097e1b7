// What a window takes that its route binds to one connection.
import type { TreeNode } from './tree';

/** A window that is not pinned takes every event; a pinned one only those that name its connection. */
export function eventBelongsToPinnedConnection(eventId?: string | null, pinnedId?: string | null): boolean {
  const pinned = pinnedId?.trim();
  return !pinned || eventId === pinned;
}

/** The tree in an event or an answer, unless it is not for this window. */
export function treeForPinnedConnection(value: unknown, pinnedId?: string | null): TreeNode[] | undefined {
  const { connectionId, tree } = (Array.isArray(value) ? { tree: value } : Object(value)) as {
    connectionId?: string;
    tree?: unknown;
  };
  return Array.isArray(tree) && eventBelongsToPinnedConnection(connectionId, pinnedId) ? tree : undefined;
}
