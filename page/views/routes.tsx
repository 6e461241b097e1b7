import { type ComponentType, Suspense } from 'react';
import { useKnowsServer } from '../window/connection';
import { useClosed, useOpening } from '../window/route';
import { Standing } from '../window/standing';
import MainWindow from './main/MainWindow';

interface Route {
  word: string;
  /** Else every route that begins with the word. */
  exact?: boolean;
  /** Made anew whenever the hash changes. */
  remounts?: boolean;
  load(): Promise<{ default: ComponentType }>;
}

// The start would wait for the main window's code, so the page has that with it. Each other window loads its own view's.
const ROUTES: Route[] = [
  { word: 'dialog/', load: () => import('./DialogHost') },
  { word: 'server-edit', remounts: true, load: () => import('./server-edit/ServerEditWindow') },
  { word: 'icon-viewer', remounts: true, load: () => import('./icon-viewer/IconViewer') },
  { word: 'permission-editor', remounts: true, load: () => import('./permission-editor/PermissionEditor') },
  { word: 'permission-group-create', remounts: true, load: () => import('./groups/GroupCreateWindow') },
  { word: 'permission-group-rename', remounts: true, load: () => import('./groups/GroupRenameWindow') },
  { word: 'server-group-assignment', remounts: true, load: () => import('./groups/GroupAssignmentWindow') },
  { word: 'channel-edit', load: () => import('./channel-edit/ChannelEditWindow') },
  { word: 'channel-description', load: () => import('./channel-description/DescriptionWindow') },
  { word: 'settings', load: () => import('./settings/SettingsWindow') },
  { word: 'profiles', exact: true, load: () => import('./profiles/ProfilesWindow') },
  { word: 'profile-create', load: () => import('./profiles/ProfileCreateWindow') },
  { word: 'server-list', exact: true, load: () => import('./server-list/ServerListWindow') },
  { word: 'channel-tree', load: () => import('./tree/ChannelTreeWindow') },
  { word: 'channel-files', remounts: true, load: () => import('./channel-files/ChannelFilesWindow') },
  { word: 'poke-received', load: () => import('./small-dialogs/PokeWindow') },
  { word: 'updater', exact: true, load: () => import('./updater/UpdaterWindow') },
  { word: 'connect', exact: true, load: () => import('./connect/ConnectWindow') },
  { word: '', load: async () => ({ default: MainWindow }) },
];

export async function viewOf(route: string): Promise<ComponentType> {
  const { load, remounts } = ROUTES.find(({ word, exact }) => (exact ? route === word : route.startsWith(word)))!;
  const { default: View } = await load();
  const useReady = route ? useKnowsServer : () => true;
  return () => {
    const { hash, number } = useOpening();
    const isClosed = useClosed(({ opening }) => opening === number);
    if (!useReady() || isClosed) return null;
    return (
      <Suspense>
        <View key={remounts ? hash : ''} />
        <Standing />
      </Suspense>
    );
  };
}
