// What others send: messages, typing and pokes. Only the main window takes these.
import { orvaneInvoke } from '../bridge';
import type { ChatMessage, PokeReceived, PrivateChatStatusEvent } from '../contract';
import { t } from '../i18n';
import { keepInSession, keptInSession } from '../lib/outlive';
import {
  clientIdOfChat,
  isPrivateChatId,
  isPrivateMessage,
  privateChatId,
  SERVER_CHAT,
  uniqueIdOfChat,
} from '../services/chat/chat-ids';
import { plainText } from '../services/chat-text/parse';
import { isMessageIgnored, isPokeIgnored } from '../services/contacts/rules';
import { shouldLogEvent, showOsNotification } from '../services/events/notifications';
import * as nodes from '../services/tree/nodes';
import { moveDraft } from '../window/drafts';
import { get, isOfActiveConnection, isShown, set, tabOf, titleOn, visitOf } from './access';
import { wordsForAccount } from './accounts';
import {
  asShown,
  type ChatTabs,
  FIRST_TABS,
  isChatSeen,
  KEPT_ELSEWHERE,
  KEPT_LOG_LINES,
  unreadOf,
  withTab,
} from './chat';
import { draftPlace } from './drafts';
import { logLocally } from './event-log';
import { playSound } from './sounds';

const STATUS_MS = 5000;
/** As many as the back end keeps. */
const KEPT_MESSAGES = 10_000;
const KEPT_POKES = 50;
const SAME_POKE_MS = 2000;
/** When the last of what this page or one before it has taken was said. */
const HEARD_KEY = 'orvane.heard';

/** Then one sound stands for all. */
let isCatchingUp = false;

function sound(key: string): void {
  if (!isCatchingUp) void playSound(key);
}

function withUnread(tabs: ChatTabs, id: string): ChatTabs {
  return tabs.unreadChatTabs.includes(id) ? tabs : { ...tabs, unreadChatTabs: [...tabs.unreadChatTabs, id] };
}

/** A private tab keeps its place and label when the partner's unique id becomes known. */
function withTabRenamed(tabs: ChatTabs, from: string, to: string): ChatTabs {
  if (from === to || !tabs.chatTabs.includes(from)) return tabs;
  const rename = (ids: string[]) => [...new Set(ids.map((id) => (id === from ? to : id)))];
  const { [from]: label, ...labels } = tabs.chatTabLabels;
  return {
    chatTabs: rename(tabs.chatTabs),
    chatTabLabels: label ? { ...labels, [to]: label } : labels,
    unreadChatTabs: rename(tabs.unreadChatTabs),
    activeChatChannelId: tabs.activeChatChannelId === from ? to : tabs.activeChatChannelId,
  };
}

/** A server may make up any names, and each new chat costs more than the last. */
const MOST_WAITING = 50;

/** Then the log tells who writes, and their chat, once it is opened, what they have said. */
const isCrowdedOut = ({ chatTabs, unreadChatTabs }: ChatTabs, message: ChatMessage, id: string) =>
  isPrivateMessage(message) &&
  !message.own &&
  !chatTabs.includes(id) &&
  unreadChatTabs.filter(isPrivateChatId).length >= MOST_WAITING;

/** The tabs after this message, whose chat is `id` in the page. */
function withMessage(tabs: ChatTabs, message: ChatMessage, id: string, name?: string): ChatTabs {
  const fromPartner = isPrivateMessage(message) && !message.own && !message.system;
  const earlier = fromPartner && message.authorClid ? privateChatId(message.authorClid) : message.channelId;
  const renamed = withTabRenamed(withTabRenamed(tabs, message.channelId, id), earlier, id);
  const place = (chat: string) => draftPlace(get(), chat, message.connectionId);
  if (earlier !== id) moveDraft(place(earlier), place(id));
  const author = fromPartner ? message.author : undefined;
  const opened = withTab(renamed, id, author ?? renamed.chatTabLabels[id] ?? name);
  return message.own ? opened : withUnread(opened, id);
}

function takeBackgroundMessage(message: ChatMessage, connectionId: string): void {
  if (message.system || isMessageIgnored(message, [])) return;
  if (!message.own) sound('message.received');
  const { chatByConnection } = get();
  const named = clientIdOfChat(message.channelId) && !message.own && message.authorUid;
  const id = named ? privateChatId(undefined, named) : message.channelId;
  const before = chatByConnection[connectionId] ?? FIRST_TABS;
  if (!isCrowdedOut(before, message, id))
    set({ chatByConnection: { ...chatByConnection, [connectionId]: withMessage(before, message, id) } });
  if (message.own || !isPrivateMessage(message)) return;

  void showOsNotification(
    titleOn(tabOf(connectionId), 'Chat'),
    `${message.author}: ${plainText(message.text, wordsForAccount)}`,
    'chat',
    leadTo(connectionId, id, message.author),
  );
  // That notification doesn't show while the user looks at another server.
  if (!before.unreadChatTabs.includes(id)) logWriter(message, connectionId);
}

/** Once for each chat that waits to be read. */
function logWriter({ author: name }: ChatMessage, connectionId: string | null): void {
  const server = tabOf(connectionId)?.label ?? '';
  if (shouldLogEvent('chat')) logLocally(t('event.messageWaits', { name, server }));
}

/** For a click in a while: to the server, and its chat if one is named, unless the user has left it. */
function leadTo(connectionId?: string | null, chat = '', label?: string) {
  const { visit } = visitOf(connectionId);
  return async () => {
    const isThere = get().connections.some((tab) => tab.id === connectionId && tab.visit === visit);
    if (!connectionId || !isThere) return;
    await get().setActiveConnection(connectionId);
    // The number of somebody who has left may be another's by now.
    const isStale = clientIdOfChat(chat) !== undefined && !get().chatTabs.includes(chat);
    if (chat && !isStale && isShown({ connectionId, visit }))
      await get().beginChat(chat, get().chatTabLabels[chat] ?? label);
  };
}

function announce(message: ChatMessage, id: string, shown: boolean, isFirst: boolean): void {
  const { activeConnectionId, chatTabLabels } = get();
  if (message.system) return;
  if (!message.own) sound('message.received');
  else if (message.targetMode !== 3) sound('message.sent');
  if (isPrivateMessage(message) && (message.own || !shown)) {
    void showOsNotification(
      titleOn(tabOf(activeConnectionId), 'Chat'),
      `${message.author}: ${plainText(message.text, wordsForAccount)}`,
      message.own ? 'chat-sent' : 'chat',
      leadTo(activeConnectionId, id, chatTabLabels[id] ?? message.author),
    );
    if (!message.own && isFirst) logWriter(message, activeConnectionId);
  }
}

const appended = (list: ChatMessage[] = [], message: ChatMessage) =>
  list.some(({ id }) => id === message.id) ? list : [...list, message];

function takeMessage(given: ChatMessage): void {
  if (!isOfActiveConnection(given)) return takeBackgroundMessage(given, given.connectionId!);
  const { tree, serverInfo } = get();
  const partnerId = clientIdOfChat(given.channelId);
  const partner = partnerId
    ? nodes.findClient(tree, partnerId)
    : nodes.findClientByUniqueId(tree, uniqueIdOfChat(given.channelId) ?? '');
  const id = partnerId ? privateChatId(partnerId, nodes.uniqueIdOf(partner)) : given.channelId;
  const node = nodes.findNode(tree, id);
  if ((id.startsWith('ch-') && !node) || isMessageIgnored(given, tree)) return;

  const message = asShown(given, id);
  if (isCrowdedOut(get(), given, id)) return announce(message, id, false, true);
  const name =
    id === SERVER_CHAT ? serverInfo?.name : partner ? nodes.nicknameOf(partner) : node && nodes.channelLabel(node);
  // The tree has no scripts. One writes under a name of its own, and the answer goes to its owner.
  const isByScript = partner && !nodes.hasFlag(partner, 'self') && !nodes.findClient(tree, given.authorClid);
  const tabs = withMessage(get(), isByScript ? { ...given, author: nodes.nicknameOf(partner) } : given, id, name);
  const isOpen = id === tabs.activeChatChannelId;
  const { chatMessages, otherMessages, serverLog, unreadChatTabs } = get();
  set({
    ...tabs,
    unreadChatTabs: unreadOf(tabs),
    ...(isOpen
      ? { chatMessages: appended(chatMessages, message).slice(-KEPT_MESSAGES) }
      : { otherMessages: { ...otherMessages, [id]: appended(otherMessages[id], message).slice(-KEPT_ELSEWHERE) } }),
    ...(id === SERVER_CHAT && { serverLog: appended(serverLog, message).slice(-KEPT_LOG_LINES) }),
  });
  announce(message, id, isOpen && isChatSeen(), !unreadChatTabs.includes(id));
}

type Said = ChatMessage | PokeReceived;

const keyOf = (said: Said) => ('channelId' in said ? said.id : `${said.timestamp} ${said.invokerId}`);

function take(said: Said): void {
  keepInSession(HEARD_KEY, said.timestamp);
  if ('channelId' in said) takeMessage(said);
  else takePoke(said);
}

export function hear(said: Said): void {
  const { unheard } = get();
  if (unheard) set({ unheard: [...unheard, said] });
  else take(said);
}

/** What was said while the page before this one didn't answer, or this one was loading. Only the first call counts. */
export async function hearMissed(): Promise<void> {
  if (!get().unheard) return;
  const since = Number(keptInSession(HEARD_KEY) ?? 0);
  const missed = await orvaneInvoke('chat:get-missed', { since }).catch(() => null);
  const { unheard } = get();
  if (!unheard) return;
  set({ unheard: null });
  const all: Said[] = [...(missed?.messages ?? []), ...(missed?.pokes ?? []), ...unheard];
  const once = [...new Map(all.map((said) => [keyOf(said), said])).values()];
  if (once.length > 0) void playSound('message.received');
  isCatchingUp = true;
  try {
    once.sort((one, other) => one.timestamp - other.timestamp).forEach(take);
  } finally {
    isCatchingUp = false;
  }
}

export function takePrivateChatStatus({ clientId, uniqueId, nickname, status }: PrivateChatStatusEvent): void {
  if (!clientId || !status) return;
  const id = privateChatId(clientId, uniqueId);
  const entry = { nickname: nickname?.trim() || t('common.unknown'), status, updatedAt: Date.now() };
  set({ privateChatStatusByChannel: { ...get().privateChatStatusByChannel, [id]: entry } });
  setTimeout(() => {
    const { [id]: current, ...others } = get().privateChatStatusByChannel;
    if (current === entry) set({ privateChatStatusByChannel: others });
  }, STATUS_MS);
}

function keepPoke(poke: PokeReceived): void {
  const { receivedPokes } = get();
  const [last] = receivedPokes;
  const repeated =
    last?.invokerId === poke.invokerId &&
    last.connectionId === poke.connectionId &&
    last.message === poke.message &&
    poke.timestamp - last.timestamp < SAME_POKE_MS;
  if (!repeated) set({ receivedPokes: [poke, ...receivedPokes].slice(0, KEPT_POKES) });
}

/** Of every connection, also those in the background. */
function takePoke(poke: PokeReceived): void {
  const inTree = isOfActiveConnection(poke) ? nodes.findClient(get().tree, poke.invokerId) : undefined;
  if (isPokeIgnored(poke.invokerUid || nodes.uniqueIdOf(inTree))) return;
  sound('user.poked.self');
  const tab = tabOf(poke.connectionId);
  const named = { ...poke, serverName: tab?.label ?? poke.serverName };
  orvaneInvoke('app:open-poke-received-window', named).catch(() => keepPoke(named));
  void showOsNotification(
    titleOn(tab, t('poke.title')),
    `${poke.invokerName}: ${plainText(poke.message, wordsForAccount)}`,
    'poke',
    leadTo(poke.connectionId),
  );
}
