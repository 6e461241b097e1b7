import { memo, type MouseEvent, useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import { orvaneInvoke } from '../../bridge';
import type { ChatMessage, TreeNode } from '../../contract';
import { t, useI18n } from '../../i18n';
import { showChatMenu } from '../../menus/small-menus';
import { takeChannelImages } from '../../services/chat-text/channel-images';
import {
  type ChatDisplay,
  toggleChatDisplay,
  useChatDisplay,
  useChatSetting,
} from '../../services/chat-text/preferences';
import { plainText } from '../../services/chat-text/parse';
import { SERVER_CHAT } from '../../services/chat/chat-ids';
import { findContact, useContactBook } from '../../services/contacts/contacts';
import * as nodes from '../../services/tree/nodes';
import { mainStore, promptForConnection, useMainStore } from '../../store';
import { here, isConnected, sameConnection } from '../../store/access';
import { wordsForAccount } from '../../store/accounts';
import { loadShownChat } from '../../store/chat';
import { serverLeft } from '../../store/endings';
import { pushError } from '../../store/event-log';
import { classes, EmptyState } from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { SystemText } from '../chat-text/ChatText';
import { readingAt, runReadingEntry } from '../chat-text/open-link';
import { Previews } from '../chat-text/Previews';
import { Avatar } from '../shared/Avatar';
import { Author, Line, Lines, MessageText, TimeStamp } from './lines';

const GROUPED_WITHIN_MS = 300_000;
// A chat keeps thousands of messages: to draw them all would stop the window at every change of tabs.
const DRAWN_AT_ONCE = 100;
/** Some scripts take long to set, and anybody may write much. */
const MOST_LETTERS = 50_000;

/** Where to begin when the messages before `end` are to be drawn too. */
function startBefore(messages: ChatMessage[], end: number): number {
  let first = end;
  for (let letters = 0; first > 0 && end - first < DRAWN_AT_ONCE; first--) {
    letters += messages[first - 1].text.length;
    if (letters > MOST_LETTERS && first < end) break;
  }
  return first;
}

const authorKey = ({ authorUid, authorClid, author }: ChatMessage) => authorUid || `${authorClid}|${author}`;

function continues(message: ChatMessage, previous?: ChatMessage): boolean {
  if (!previous || previous.system || authorKey(previous) !== authorKey(message)) return false;
  return message.timestamp - previous.timestamp < GROUPED_WITHIN_MS;
}

/** The unique id comes first: a client id passes to somebody else once its owner has left. */
function authorNode(tree: TreeNode[], { authorUid, authorClid }: ChatMessage) {
  return authorUid ? nodes.findClientByUniqueId(tree, authorUid) : nodes.findClient(tree, authorClid);
}

function AuthorAvatar({ message }: { message: ChatMessage }) {
  const node = useMainStore((state) => authorNode(state.tree, message));
  const uniqueId = message.authorUid || nodes.uniqueIdOf(node);
  const ignored = findContact(uniqueId, useContactBook())?.ignore.avatar;
  return (
    <Avatar
      name={message.author}
      uniqueId={uniqueId}
      avatarHash={ignored ? null : node?.meta?.avatarHash}
      bot={node?.type === 'bot'}
    />
  );
}

const Message = memo(
  ({ message, grouped, emoticons }: { message: ChatMessage; grouped: boolean; emoticons: boolean }) => {
    if (message.system) {
      return (
        <Line
          words={plainText(message.text)}
          className={`chat-line-system chat-msg-system chat-line-${message.level ?? 'info'}`}
          data-chat-message-id={message.id}
        >
          <TimeStamp at={message.timestamp} />
          <SystemText text={message.text} />
        </Line>
      );
    }
    const { text, images } = takeChannelImages(message.text);
    return (
      <Line
        words={[`${message.author}: ${plainText(text, wordsForAccount)}`, ...images.map(({ name }) => name)].join(' ')}
        className={classes(
          'chat-msg',
          message.own && 'is-own',
          grouped && 'is-grouped',
          message.highlighted && 'chat-line-highlighted',
        )}
        data-chat-message-id={message.id}
      >
        {!grouped && (
          <>
            <AuthorAvatar message={message} />
            <div className="chat-msg-header">
              <Author message={message} />
              <TimeStamp at={message.timestamp} />
            </div>
          </>
        )}
        <div className="chat-msg-body">
          <MessageText text={text} emoticons={emoticons} />
          {(images.length > 0 || text.includes('://')) && (
            <Previews text={text} stored={images} connectionId={message.connectionId} />
          )}
        </div>
      </Line>
    );
  },
);

async function deleteMessage({ channelId, timestamp }: ChatMessage): Promise<void> {
  const [at, stillHere] = [here(), sameConnection()];
  if (!(await confirmRemoval(t('chat.confirmDeleteMessage'), serverLeft()))) return;
  const channel = nodes.findNode(mainStore().tree, channelId);
  const password = nodes.hasFlag(channel, 'password')
    ? await promptForConnection({
        title: t('chat.deletePasswordTitle'),
        label: t('chat.deletePasswordPrompt', { channel: nodes.channelLabel(channel!) }),
        type: 'password',
      })
    : '';
  if (password === null || !stillHere()) return;
  await orvaneInvoke('chat:delete-channel-message', { channelId, timestamp, password, ...at });
  if (stillHere() && mainStore().activeChatChannelId === channelId) await loadShownChat();
}

async function showMenu(
  event: MouseEvent,
  messages: ChatMessage[],
  display: ChatDisplay,
  drawAll: () => void,
): Promise<void> {
  event.preventDefault();
  const store = mainStore();
  const chatId = store.activeChatChannelId ?? SERVER_CHAT;
  const [list, reading, stillHere] = [event.currentTarget, readingAt(event), sameConnection()];
  const clickedId = (event.target as Element).closest<HTMLElement>('[data-chat-message-id]')?.dataset.chatMessageId;
  const clicked = messages.find(({ id, system }) => id === clickedId && !system);
  const state = {
    ...reading,
    emoticons: display.showEmoticons,
    lineMarkers: display.showLineMarkers,
    canClear: messages.length > 0,
    canDeleteMessage: isConnected() && chatId.startsWith('ch-') && clicked !== undefined,
    canClose: isConnected() && chatId !== SERVER_CHAT,
    canCloseAll: isConnected() && store.chatTabs.some((id) => id !== SERVER_CHAT),
  };
  const chosen = await showChatMenu(state, event.clientX, event.clientY, serverLeft());
  const actions: Record<string, () => unknown> = {
    'chat.deleteMessage': () => deleteMessage(clicked!),
    'chat.toggle.emoticons': () => toggleChatDisplay('showEmoticons'),
    'chat.toggle.lineMarkers': () => toggleChatDisplay('showLineMarkers'),
    'chat.clear': () => store.clearChat(chatId),
    'chat.close': () => store.closeChat(chatId),
    'chat.closeAll': store.closeAllChats,
  };
  if (chosen === 'chat.selectAll') flushSync(drawAll);
  if (chosen && stillHere()) await (actions[chosen] ?? (() => runReadingEntry(chosen, list, reading)))();
}

export function Messages() {
  const { t } = useI18n();
  const all = useMainStore((state) => state.chatMessages);
  const chatId = useMainStore((state) => state.activeChatChannelId);
  const activeId = useMainStore((state) => state.activeConnectionId);
  const isLoaded = useMainStore(
    (state) => !state.activeChatChannelId || state.loadedChat === state.activeChatChannelId,
  );
  const display = useChatDisplay();
  const colouredEmoji = useChatSetting('coloredEmoji', true);
  const messages = useMemo(
    () =>
      all.filter(
        ({ channelId, connectionId = activeId }) => (chatId ?? channelId) === channelId && connectionId === activeId,
      ),
    [all, chatId, activeId],
  );
  // Below this one nothing moves away under somebody who reads; at the end the earlier ones aren't needed.
  const [firstId, drawFrom] = useState<string>();
  const kept = firstId ? messages.findIndex(({ id }) => id === firstId) : -1;
  const first = kept >= 0 ? kept : startBefore(messages, messages.length);
  return (
    <Lines
      className={classes(
        'chat-messages',
        display.bubbles ? 'chat-style-bubbles' : 'chat-style-plain',
        display.showLineMarkers && 'chat-messages-markers',
        !colouredEmoji && 'chat-emoji-mono',
      )}
      aria-label={t('chat.messages')}
      jumpOn={`${activeId} ${chatId}`}
      newest={messages.at(-1)}
      onFollow={(isAtEnd) => drawFrom(isAtEnd ? undefined : messages[first]?.id)}
      showEarlier={first > 0 ? () => drawFrom(messages[startBefore(messages, first)].id) : undefined}
      onContextMenu={(event) => showMenu(event, messages, display, () => drawFrom(messages.at(0)?.id)).catch(pushError)}
    >
      {messages.length === 0 && isLoaded && <EmptyState>{t('chat.empty')}</EmptyState>}
      {messages.slice(first).map((message, at) => (
        <Message
          key={message.id}
          message={message}
          grouped={continues(message, messages[first + at - 1])}
          emoticons={display.showEmoticons}
        />
      ))}
    </Lines>
  );
}
