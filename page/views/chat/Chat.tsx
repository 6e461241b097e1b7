import { type MouseEvent, useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { holdsFiles } from '../../bridge';
import { useI18n } from '../../i18n';
import { SERVER_CHAT } from '../../services/chat/chat-ids';
import { channelLabel, findNode, ownChannelId } from '../../services/tree/nodes';
import { mainStore, useMainStore } from '../../store';
import { classes, OneLine, type Tab, Tabs } from '../../ui';
import { useDropTarget } from '../../ui/use-drop-target';
import { Composer } from './Composer';
import { Messages } from './Messages';
import { imageDroppedIn, isOfOtherChannel, sendImage } from './send-image';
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
    useShallow(({ chatTabs, chatTabLabels, tree }) =>
      chatTabs.map((id) => chatTabLabels[id] || findNode(tree, id)?.name || id),
    ),
  );
  const waiting = useLatelyUnread();
  const tabOf = (id: string, label: string): Tab => ({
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
  return (
    <Tabs
      className="chat-tabs"
      label={t('chat.tabs')}
      tabs={connected ? ids.map((id, at) => tabOf(id, labels[at])) : [tabOf(SERVER_CHAT, t('chat.disconnected'))]}
      value={connected ? shown : SERVER_CHAT}
      onChange={(id) => connected && mainStore().activateChat(id)}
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

function Elsewhere() {
  const { t } = useI18n();
  const own = useMainStore(({ tree, activeChatChannelId: chat }) =>
    isOfOtherChannel(chat) ? findNode(tree, ownChannelId(tree)) : undefined,
  );
  return (
    <div className="chat-elsewhere" role="status">
      {own && t('chat.elsewhere', { channel: channelLabel(own) })}
    </div>
  );
}

function sendDropped(data: DataTransfer): void {
  const image = imageDroppedIn(data);
  if (image) void sendImage(image);
}

/** `inFront`: whether the window shows it. */
export function Chat({ inFront = true }: { inFront?: boolean }) {
  const connected = useMainStore((state) => state.connectionState === 'connected');
  const connectionId = useMainStore((state) => state.activeConnectionId);
  const { handlers } = useDropTarget(holdsFiles, 'copy', sendDropped);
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
      <Elsewhere />
      {/* Anew for each server: when a tab comes to the front by itself, the rest of a sentence isn't meant for it. */}
      <Composer key={connectionId} connected={connected} />
    </section>
  );
}
