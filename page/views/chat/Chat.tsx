import { type MouseEvent, useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { holdsFiles } from '../../bridge';
import { useI18n } from '../../i18n';
import { isPrivateChatId, SERVER_CHAT } from '../../services/chat/chat-ids';
import { mainStore, useMainStore } from '../../store';
import { tabOf } from '../../store/access';
import { labelOf } from '../../store/chat';
import { classes, OneLine, type Tab, Tabs } from '../../ui';
import { useDropTarget } from '../../ui/use-drop-target';
import { Composer } from './Composer';
import { Messages } from './Messages';
import { imagesDroppedIn, sendImages } from './send-image';
import { useOnFocus } from '../../window/use-window';

/** Who clicks on a chat means to write; the arrow keys only look around. Elsewhere letters would act as hotkeys. */
function writeAfterClick({ detail, target }: MouseEvent): void {
  const isTab = target instanceof Element && target.closest('[role="tab"]');
  if (isTab && detail > 0 && mainStore().chatInFront) mainStore().callToWrite();
}

const READING_MS = 1000;

/** What waits to be read, and what came to the front only a moment ago: when another chat is closed, for example. */
function useLatelyUnread(): string[] {
  const unread = useMainStore((state) => state.unreadChatTabs);
  const [before, setBefore] = useState(unread);
  useEffect(() => {
    const timer = setTimeout(() => setBefore(unread), READING_MS);
    return () => clearTimeout(timer);
  }, [unread]);
  return [...unread, ...before];
}

function ChatTabs({ connected }: { connected: boolean }) {
  const { t } = useI18n();
  const ids = useMainStore((state) => state.chatTabs);
  const shown = useMainStore((state) => state.activeChatChannelId);
  const unread = useMainStore((state) => state.unreadChatTabs);
  const labels = useMainStore(
    useShallow(({ chatTabs, chatTabLabels, tree }) => chatTabs.map((id) => labelOf({ chatTabLabels, tree }, id))),
  );
  const waiting = useLatelyUnread();
  const shownTab = (id: string, label: string): Tab => ({
    id,
    label: (
      <>
        <OneLine>{label}</OneLine>
        {unread.includes(id) && <span className="yorn-screen-reader-only">{t('chat.unread')}</span>}
      </>
    ),
    title: label,
    className: classes('chat-tab', unread.includes(id) && 'unread'),
    close:
      id === SERVER_CHAT
        ? undefined
        : {
            label: t('context.chat.close'),
            run: () => void mainStore().closeChat(id),
            costly: waiting.includes(id),
          },
  });
  // What somebody has written can be read also by who was thrown out before they had seen it.
  const all = ids.map((id, at) => shownTab(id, labels[at]));
  const tabs = connected
    ? all
    : [shownTab(SERVER_CHAT, t('chat.disconnected')), ...all.filter(({ id }) => isPrivateChatId(id))];
  return (
    <Tabs
      className="chat-tabs"
      label={t('chat.tabs')}
      tabs={tabs}
      value={connected || tabs.some(({ id }) => id === shown) ? shown : SERVER_CHAT}
      onChange={(id) => void mainStore().activateChat(id)}
    />
  );
}

function PartnerStatus() {
  const { t } = useI18n();
  const partner = useMainStore((state) => state.privateChatStatusByChannel[state.activeChatChannelId ?? '']);
  const nickname = partner?.nickname ?? '';
  return (
    <div className="chat-private-status yorn-ellipsis" dir="auto" role="status">
      {partner?.status === 'composing' && t('chat.privateComposing', { nickname })}
      {partner?.status === 'closed' && t('chat.privateClosed', { nickname })}
    </div>
  );
}

/** `inFront`: whether the window shows it. */
export function Chat({ inFront = true }: { inFront?: boolean }) {
  const connected = useMainStore((state) => state.connectionState === 'connected');
  const visit = useMainStore(({ activeConnectionId: id }) => `${id}/${tabOf(id)?.visit}`);
  const { handlers } = useDropTarget(holdsFiles, 'copy', (data) => void sendImages(imagesDroppedIn(data)));
  const tell = () => mainStore().setChatInFront(inFront);
  useOnFocus(tell);
  useEffect(() => {
    tell();
    return () => mainStore().setChatInFront(false);
  }, [inFront]);
  return (
    <section className="chat-area yorn-panel" onClick={writeAfterClick} {...handlers}>
      <ChatTabs connected={connected} />
      <Messages />
      <PartnerStatus />
      {/* Anew for each server: when a tab comes to the front by itself, the rest of a sentence isn't meant for it. */}
      <Composer key={visit} {...{ connected, visit }} />
    </section>
  );
}
