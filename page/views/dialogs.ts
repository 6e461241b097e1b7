import { type ComponentType, lazy } from 'react';
import type { DialogName } from '../window/dialogs';

/** The dialogs that have a window of their own. Their parameters stand in `window/dialogs.ts`. */
export const DIALOGS: Record<DialogName, ComponentType> = {
  about: lazy(() => import('./about/AboutWindow')),
  'admin-tool': lazy(() => import('./admin-tools/AdminToolWindow')),
  'ban-list': lazy(() => import('./ban-list/BanListWindow')),
  'bot-add-song': lazy(() => import('./bot-dialogs/AddSongWindow')),
  'bot-manage': lazy(() => import('./bot-dialogs/ManageWindow')),
  changelog: lazy(() => import('./about/ChangelogWindow')),
  'client-connection-info': lazy(() => import('./connection-info/ClientConnectionWindow')),
  'client-db': lazy(() => import('./client-db/ClientDbWindow')),
  'client-log': lazy(() => import('./client-log/ClientLogWindow')),
  contacts: lazy(() => import('./contacts/ContactsWindow')),
  favorites: lazy(() => import('./bookmarks/BookmarkManager')),
  'feature-request': lazy(() => import('./reports/FeatureRequestWindow')),
  'invite-friend': lazy(() => import('./invite/InviteWindow')),
  'privilege-key-use': lazy(() => import('./privilege-keys/UseKeyWindow')),
  'privilege-keys': lazy(() => import('./privilege-keys/PrivilegeKeysWindow')),
  'problem-report': lazy(() => import('./reports/ProblemReportWindow')),
  'query-manage': lazy(() => import('./query-logins/QueryLoginsWindow')),
  'server-connection-info': lazy(() => import('./connection-info/ServerConnectionWindow')),
  'spatial-3d': lazy(() => import('./spatial/SpatialWindow')),
};
