import { type ComponentType, lazy } from 'react';

export interface Dialog {
  View: ComponentType;
  readsTree?: boolean;
  /** For more than the store's flag and focus, which are set anyway. Runs again with every new query. */
  open?: (query: URLSearchParams) => void;
}

/** The dialogs that have a window of their own, by name. */
export const DIALOGS = new Map<string, Dialog>([
  ['favorites', { View: lazy(() => import('./bookmarks/BookmarkManager')) }],
]);
