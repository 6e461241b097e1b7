import { type ComponentType, lazy } from 'react';
import type { DialogName } from '../window/dialogs';

/** The dialogs that have a window of their own. Their parameters stand in `window/dialogs.ts`. */
export const DIALOGS: Partial<Record<DialogName, ComponentType>> = {
  'bot-add-song': lazy(() => import('./bot-dialogs/AddSongWindow')),
  'bot-manage': lazy(() => import('./bot-dialogs/ManageWindow')),
  'ban-list': lazy(() => import('./ban-list/BanListWindow')),
  'client-connection-info': lazy(() => import('./connection-info/ClientConnectionWindow')),
  favorites: lazy(() => import('./bookmarks/BookmarkManager')),
  'server-connection-info': lazy(() => import('./connection-info/ServerConnectionWindow')),
};
