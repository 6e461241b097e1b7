import { type ComponentType, lazy, Suspense } from 'react';
import { useOpening } from '../window/route';

interface Route {
  word: string;
  /** Else every route that begins with the word. */
  exact?: boolean;
  /** Made anew whenever the hash changes. */
  remounts?: boolean;
  View: ComponentType;
}

const MainWindow = lazy(() => import('./main/MainWindow'));

// Each window loads the code of its own view only.
const ROUTES: Route[] = [
  { word: 'dialog/', View: lazy(() => import('./DialogHost')) },
  { word: 'server-edit', remounts: true, View: lazy(() => import('./server-edit/ServerEditWindow')) },
  { word: 'icon-viewer', remounts: true, View: lazy(() => import('./icon-viewer/IconViewer')) },
  { word: 'permission-editor', remounts: true, View: lazy(() => import('./permission-editor/PermissionEditor')) },
  { word: 'permission-group-create', remounts: true, View: lazy(() => import('./groups/GroupCreateWindow')) },
  { word: 'permission-group-rename', remounts: true, View: lazy(() => import('./groups/GroupRenameWindow')) },
  { word: 'server-group-assignment', remounts: true, View: lazy(() => import('./groups/GroupAssignmentWindow')) },
  { word: 'channel-edit', View: lazy(() => import('./channel-edit/ChannelEditWindow')) },
  { word: 'channel-description', View: lazy(() => import('./channel-description/DescriptionWindow')) },
  { word: 'settings', View: lazy(() => import('./settings/SettingsWindow')) },
  { word: 'profiles', exact: true, View: lazy(() => import('./profiles/ProfilesWindow')) },
  { word: 'profile-create', View: lazy(() => import('./profiles/ProfileCreateWindow')) },
  { word: 'server-list', exact: true, View: lazy(() => import('./server-list/ServerListWindow')) },
  { word: 'channel-tree', View: lazy(() => import('./tree/ChannelTreeWindow')) },
  { word: 'channel-files', remounts: true, View: lazy(() => import('./channel-files/ChannelFilesWindow')) },
  { word: 'poke-received', View: lazy(() => import('./small-dialogs/PokeWindow')) },
  { word: 'updater', exact: true, View: lazy(() => import('./updater/UpdaterWindow')) },
  { word: 'connect', exact: true, View: lazy(() => import('./connect/ConnectWindow')) },
];

export function RouteSwitch({ route }: { route: string }) {
  const opening = useOpening();
  const found = ROUTES.find(({ word, exact }) => (exact ? route === word : route.startsWith(word)));
  const View = found?.View ?? MainWindow;
  return (
    <Suspense>
      <View key={found?.remounts ? opening.hash : ''} />
    </Suspense>
  );
}
