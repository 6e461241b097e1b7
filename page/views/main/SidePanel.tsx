import type { MouseEvent } from 'react';
import { useI18n } from '../../i18n';
import { VideoDock } from '../../media/VideoEntry';
import { mainStore, useMainStore } from '../../store';
import { showWaitingChat, waitingChats } from '../../store/chat';
import { useMediaPanel } from '../../store/media-panel';
import { formatCount, type Tab, Tabs } from '../../ui';
import { Chat } from '../chat/Chat';
import { InfoPanel } from '../info/InfoPanel';

type Page = 'info' | 'chat' | 'video';

function show(page: Page): void {
  // First, for what is in front counts as read.
  if (page === 'chat') void showWaitingChat();
  mainStore().setSidePanelView(page === 'chat' ? 'chat' : 'info');
  if (page !== 'chat') useMediaPanel.getState().setView(page);
}

/** A click on "Chat" means to write. */
function writeAfterClick({ detail, target }: MouseEvent): void {
  const isSwitch = target instanceof Element && target.closest('.side-panel-switch [role="tab"]');
  if (isSwitch && detail > 0 && mainStore().sidePanelView === 'chat') mainStore().callToWrite();
}

export function SidePanel() {
  const { t } = useI18n();
  const chatShown = useMainStore((state) => state.sidePanelView === 'chat');
  const unread = useMainStore((state) => waitingChats(state).length);
  const videos = useMediaPanel((media) => media.videoCount + media.watchCount);
  const videoShown = useMediaPanel((media) => media.view === 'video') && videos > 0;

  const tabs: Tab<Page>[] = [
    { id: 'info', label: t('sidePanel.info') },
    {
      id: 'chat',
      label: (
        <>
          {t('sidePanel.chat')} {unread > 0 && <span className="side-panel-badge">{formatCount(unread)}</span>}
        </>
      ),
    },
  ];
  if (videos > 0) {
    const label = (
      <>
        <span className="state-dot error" /> {t('channelVideo.videoTab')}{' '}
        <span className="side-panel-badge">{formatCount(videos)}</span>
      </>
    );
    tabs.push({ id: 'video', label });
  }

  // Both pages stay mounted: a half-written message and a running video outlast the switch.
  return (
    <aside className="side-panel yorn-panel" onClick={writeAfterClick}>
      <Tabs
        className="side-panel-switch"
        label={t('sidePanel.title')}
        tabs={tabs}
        value={chatShown ? 'chat' : videoShown ? 'video' : 'info'}
        onChange={show}
      />
      <div
        className="side-panel-page"
        role="tabpanel"
        aria-label={t('sidePanel.info')}
        hidden={chatShown || videoShown}
      >
        <InfoPanel />
      </div>
      <VideoDock hidden={chatShown || !videoShown} />
      <div className="side-panel-page" role="tabpanel" aria-label={t('sidePanel.chat')} hidden={!chatShown}>
        <Chat inFront={chatShown} />
      </div>
    </aside>
  );
}
