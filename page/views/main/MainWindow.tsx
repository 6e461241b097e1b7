import './main.css';
import { type CSSProperties, useEffect, useState } from 'react';
import { orvaneSend } from '../../bridge';
import { startLanguage } from '../../i18n';
import { VideoEntry } from '../../media/VideoEntry';
import { VoiceInPage } from '../../media/VoiceInPage';
import { useViewPreferences } from '../../services/appearance/view-preferences';
import { mainStore } from '../../store';
import { pushError } from '../../store/event-log';
import { SoundPack } from '../../store/sounds';
import { classes } from '../../ui';
import { applyPersistedAudioSettings } from '../../voice-control/start-audio';
import { MenuBar } from '../menubar/MenuBar';
import { SeasonalEffects } from '../seasons/SeasonalEffects';
import { FirstStart } from '../setup/FirstStart';
import { FirstAdminDialog } from './FirstAdminDialog';
import { SmallDialogs } from '../small-dialogs/SmallDialogs';
import { StatusBar } from '../status-bar/StatusBar';
import { Toolbar } from '../toolbar/Toolbar';
import { VoiceControl } from '../voice-control/VoiceControl';
import { WhisperHistory } from '../whisper-history/WhisperHistory';
import { ApiGate } from './ApiGate';
import { ConnectionTabs } from './ConnectionTabs';
import { LeftOut } from './LeftOut';
import { QuitQuestion } from './QuitQuestion';
import { Workspace } from './Workspace';
import { usePaneKeys } from './panes';
import { useOnFocus } from '../../window/use-window';

const TREE_COLUMN_WIDTH = 480;

/** In this order: bookmarks that connect at the start have to find the language and the microphone's settings. */
async function start(): Promise<void> {
  await startLanguage();
  await applyPersistedAudioSettings();
  await mainStore().bootstrap();
}

function Shell() {
  const [view] = useViewPreferences();
  const [started, setStarted] = useState(false);
  usePaneKeys();
  useOnFocus(
    () =>
      void mainStore()
        .reloadBookmarks()
        .catch(() => {}),
  );
  const treeOnly = !view.showInfoPanel && !view.channelTreePoppedOut;

  useEffect(() => {
    void start()
      .catch(pushError)
      .then(() => setStarted(true));
  }, []);

  useEffect(() => {
    const mode = treeOnly ? 'tree-only' : 'normal';
    orvaneSend('app:set-main-window-layout-mode', { mode, treeColumnWidth: TREE_COLUMN_WIDTH });
  }, [treeOnly]);

  return (
    <div
      className={classes('app-shell', treeOnly && 'is-tree-only')}
      style={treeOnly ? ({ '--tree-column-width': `${TREE_COLUMN_WIDTH}px` } as CSSProperties) : undefined}
    >
      <h1 className="yorn-screen-reader-only">Orvane Yorn</h1>
      <VoiceInPage />
      <SoundPack />
      <VoiceControl />
      <MenuBar />
      {view.showToolbar && <Toolbar showMasterVolume={view.showMasterVolume} />}
      <LeftOut />
      {view.showServerTabs && <ConnectionTabs />}
      <VideoEntry />
      <main className="main-area">
        <Workspace infoPanel={view.showInfoPanel} tree={!view.channelTreePoppedOut} />
      </main>
      {view.showStatusBar && <StatusBar />}
      <WhisperHistory />
      {view.showSeasonalEffects && <SeasonalEffects />}
      <SmallDialogs />
      <FirstAdminDialog />
      {/* Only now is it known whether a link has brought a nickname. */}
      {started && <FirstStart />}
      <QuitQuestion />
    </div>
  );
}

export default function MainWindow() {
  return (
    <ApiGate>
      <Shell />
    </ApiGate>
  );
}
