import { type ComponentType, lazy } from 'react';
import type { DialogName } from '../window/dialogs';

/** The dialogs that have a window of their own. Their parameters stand in `window/dialogs.ts`. */
export const DIALOGS: Partial<Record<DialogName, ComponentType>> = {
  about: lazy(() => import('./about/AboutWindow')),
  'bot-add-song': lazy(() => import('./bot-dialogs/AddSongWindow')),
  'bot-manage': lazy(() => import('./bot-dialogs/ManageWindow')),
  'ban-list': lazy(() => import('./ban-list/BanListWindow')),
  changelog: lazy(() => import('./about/ChangelogWindow')),
  'client-connection-info': lazy(() => import('./connection-info/ClientConnectionWindow')),
  'client-log': lazy(() => import('./client-log/ClientLogWindow')),
  contacts: lazy(() => import('./contacts/ContactsWindow')),
  favorites: lazy(() => import('./bookmarks/BookmarkManager')),
  'feature-request': lazy(() => import('./reports/FeatureRequestWindow')),
  'invite-friend': lazy(() => import('./invite/InviteWindow')),
  'problem-report': lazy(() => import('./reports/ProblemReportWindow')),
  'server-connection-info': lazy(() => import('./connection-info/ServerConnectionWindow')),
  'spatial-3d': lazy(() => import('./spatial/SpatialWindow')),
};
