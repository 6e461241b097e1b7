import { memo } from 'react';
import { useI18n } from '../../i18n';
import { SplitPane } from '../../ui/SplitPane';
import { Chat } from '../chat/Chat';
import { ServerLog } from '../chat/ServerLog';
import { ChannelTree } from '../tree/ChannelTree';
import { SidePanel } from './SidePanel';

/** In percent of the window, and where the user's own choice is kept. */
const CHAT = { initial: 84, min: 65, max: 92, secondAtLeast: 170 };
const LOG = { initial: 82, min: 55, max: 94, storageKey: 'yorn.layout.serverLogSplit' };
const TREE = { initial: 34, min: 20, max: 55, storageKey: 'dvk2.layout.treeInfoSplit' };

export const Workspace = memo(({ infoPanel, tree }: { infoPanel: boolean; tree: boolean }) => {
  const { t } = useI18n();
  if (!infoPanel && !tree) return <Chat />;
  if (!infoPanel) {
    return (
      <SplitPane key="chat" direction="vertical" label={t('layout.chatSplit')} {...CHAT}>
        <ChannelTree />
        <Chat />
      </SplitPane>
    );
  }
  return (
    <SplitPane key="log" direction="vertical" label={t('layout.logSplit')} {...LOG}>
      {tree ? (
        <SplitPane direction="horizontal" label={t('layout.treeSplit')} {...TREE}>
          <ChannelTree />
          <SidePanel />
        </SplitPane>
      ) : (
        <SidePanel />
      )}
      <ServerLog />
    </SplitPane>
  );
});
