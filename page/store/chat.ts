// The chat tabs and the shown chat's messages. The back end keeps the history; incoming.ts adds what arrives.
import { orvaneInvoke, orvaneSend } from '../bridge';
import { errorText } from '../bridge/errors';
import type { ChatMessage, ConnectionTabInfo, PokeReceived, TreeNode } from '../contract';
import { t } from '../i18n';
import { readFlag } from '../lib/settings';
import { isPrivateChatId, privateChatId, SERVER_CHAT, uniqueIdOfChat } from '../services/chat/chat-ids';
import { HIGHLIGHT_NAME_KEY, highlightWords, isHighlighted } from '../services/chat/highlight';
import { isMessageIgnored } from '../services/contacts/rules';
import {
  channelLabel,
  clientIdOf,
  findClientByUniqueId,
  findNode,
  isClientNode,
  nicknameOf,
  ownChannelId,
  ownNode,
  uniqueIdOf,
} from '../services/tree/nodes';
import { dropDraft, holdsWords, offerBeside } from '../window/drafts';
import { tell } from '../window/tell';
import { hasRoute } from '../window/windows';
import type { MainStore } from '.';
import { get, here, isConnected, sameConnection, set, tabOf, titleOn } from './access';
import { draftIn, draftPlace } from './drafts';
import { pushLocalEvent, showToast } from './event-log';
import { chatsBefore, withoutNumbers } from './kept';
import { CHAT_BEGUN } from './told';
import { untilSent } from './transfers';

export interface ChatTabs {
  chatTabs: string[];
  chatTabLabels: Record<string, string>;
  unreadChatTabs: string[];
  activeChatChannelId: string | null;
}

export const KEPT_LOG_LINES = 500;
const FIRST_WORDS = 60;
/** Of each chat that isn't shown: enough to begin with. */
export const KEPT_ELSEWHERE = 100;
export const FIRST_TABS: ChatTabs = {
  chatTabs: [SERVER_CHAT],
  chatTabLabels: {},
  unreadChatTabs: [],
  activeChatChannelId: SERVER_CHAT,
};
const NO_TABS: ChatTabs = { ...FIRST_TABS, chatTabs: [], activeChatChannelId: null };
export const NO_CHAT = { ...NO_TABS, chatMessages: [] as ChatMessage[] };

const EMPTY = {
  ...NO_CHAT,
  /** What is known of the chats that aren't shown: to tell more, the back end may have to ask a slow server. */
  otherMessages: {} as Record<string, ChatMessage[] | undefined>,
  /** The chat of which the back end has told all. */
  loadedChat: null as string | null,
  serverLog: [] as ChatMessage[],
  privateChatStatusByChannel: {} as Record<
    string,
    { nickname: string; status: 'composing' | 'closed'; updatedAt: number } | undefined
  >,
  /** The tabs of the connections in the background. */
  chatByConnection: {} as Record<string, ChatTabs | undefined>,
};

export const chatSlice = {
  ...EMPTY,

  /** Rises whenever the text field is to take the keyboard. */
  callsToWrite: 0,

  /** What has come before the page knows what it missed; null from then on. */
  unheard: [] as (ChatMessage | PokeReceived)[] | null,

  callToWrite: (): void => set({ callsToWrite: get().callsToWrite + 1 }),

  /** Whether the text field has the keyboard. */
  isWriting: false,
  setWriting: (isWriting: boolean): void => set({ isWriting }),

  /** Whether the window shows the chat. */
  chatInFront: false,
  setChatInFront(chatInFront: boolean): void {
    set({ chatInFront });
    set({ unreadChatTabs: unreadOf(get()) });
  },

  /** With the keyboard in the text field: anywhere else, the letters of a message would act as hotkeys. */
  async beginChat(id: string, label?: string, clientId?: number): Promise<void> {
    if (clientId) orvaneSend('chat:choose-partner', { channelId: id, clientId, ...here() });
    if (hasRoute()) {
      tell(CHAT_BEGUN, { id, label, connectionId: get().activeConnectionId });
      return orvaneSend('app:focus-main-window');
    }
    const shown = get().activateChat(id, label);
    get().callToWrite();
    await shown;
  },

  /** Opens the tab if need be, and brings the chat to the front. */
  async activateChat(id: string, label?: string): Promise<void> {
    set({ sidePanelView: 'chat' });
    await showChat(id, label);
  },

  /** As it was typed, it is offered beside the field of its chat when it doesn't go out. */
  async sendChat(text: string, typed = text): Promise<void> {
    const { activeChatChannelId: channelId, activeConnectionId } = get();
    if (!channelId || !text.trim()) return;
    const place = draftPlace(get(), channelId);
    const name = titleOn(tabOf(activeConnectionId), labelOf(get(), channelId));
    const words = typed.length > FIRST_WORDS ? `${typed.slice(0, FIRST_WORDS)}…` : typed;
    try {
      await untilSent(activeConnectionId ?? undefined, `${name}: ${words}`, send(channelId, text));
    } catch (error) {
      offerBeside(place, typed);
      const told = `${t('chat.notSentTo', { name, text: words })} — ${errorText(error)}`;
      pushLocalEvent(told, 'error');
      showToast(told);
    }
  },

  async clearChat(chatId?: string): Promise<void> {
    const id = chatId ?? get().activeChatChannelId;
    if (!id) return;
    const stillHere = sameConnection();
    await orvaneInvoke('chat:clear-messages', id);
    if (stillHere()) set({ otherMessages: { ...get().otherMessages, [id]: undefined } });
    if (stillHere() && id === get().activeChatChannelId) set({ chatMessages: [] });
    if (stillHere() && id === SERVER_CHAT) set({ serverLog: [] });
  },

  closeChat: (id: string): Promise<void> => closeChats([id]),
  closeAllChats: (): Promise<void> => closeChats(get().chatTabs),
  loadServerLog: (): Promise<boolean> => loadInto('serverLog', SERVER_CHAT),
};

async function send(channelId: string, text: string): Promise<void> {
  const { tree, chatTabLabels } = get();
  // Servers would give it to the channel in which the user is.
  if (channelId.startsWith('ch-') && !findNode(tree, channelId))
    throw new Error(t('log.channelDeleted', { channel: chatTabLabels[channelId] }));
  // Named, since the back end may already be at the next server while this one's chat is still shown.
  await orvaneInvoke('chat:send-message', { channelId, text, ...here() });
}

/** Whose chat it is. */
export const labelOf = ({ chatTabLabels, tree }: Pick<MainStore, 'chatTabLabels' | 'tree'>, id: string): string =>
  chatTabLabels[id] || findNode(tree, id)?.name || id;

/** What comes while the user has another window in front, or has hidden this one, waits to be read. */
export const isChatSeen = () => get().chatInFront && document.hasFocus();

/** Without the chat that the user sees. */
export function unreadOf({ unreadChatTabs, activeChatChannelId }: ChatTabs): string[] {
  const seen = isChatSeen() && unreadChatTabs.includes(activeChatChannelId ?? '');
  return seen ? unreadChatTabs.filter((id) => id !== activeChatChannelId) : unreadChatTabs;
}

export function withTab(tabs: ChatTabs, id: string, label?: string): ChatTabs {
  const { chatTabs, chatTabLabels, unreadChatTabs, activeChatChannelId } = tabs;
  return {
    chatTabs: chatTabs.includes(id) ? chatTabs : [...chatTabs, id],
    chatTabLabels: label && label !== chatTabLabels[id] ? { ...chatTabLabels, [id]: label } : chatTabLabels,
    unreadChatTabs,
    activeChatChannelId,
  };
}

export async function showChat(id: string, label?: string): Promise<void> {
  const { activeChatChannelId: left, chatMessages, otherMessages } = get();
  const tabs = { ...withTab(get(), id, label), activeChatChannelId: id };
  set({ ...tabs, unreadChatTabs: unreadOf(tabs) });
  if (id !== left)
    set({
      otherMessages: { ...otherMessages, ...(left && { [left]: chatMessages.slice(-KEPT_ELSEWHERE) }) },
      chatMessages: otherMessages[id] ?? [],
    });
  await loadShownChat();
}

/** For who looks there. A conversation with somebody stays in front, and so does a half-written text. */
export function offerChat(channel: TreeNode): void {
  const { activeChatChannelId: shown } = get();
  set(withTab(get(), channel.id, channelLabel(channel)));
  if (!isPrivateChatId(shown ?? '') && !isHalfWritten(shown)) void showChat(channel.id);
}

/** Whoever talks with the space bar leaves blanks there. */
const isHalfWritten = (id: string | null) => draftIn(draftPlace(get(), id)).trim() !== '';

/** All but the server's, which is no news for anybody in particular. */
export const waitingChats = ({ unreadChatTabs }: Pick<ChatTabs, 'unreadChatTabs'>) =>
  unreadChatTabs.filter((id) => id !== SERVER_CHAT);

/** People before channels, also one who is in front already: what is meant for them must not go to everybody. */
export async function showWaitingChat(): Promise<void> {
  const { activeChatChannelId: front, selectedNodeId, tree } = get();
  const isPrivate = isPrivateChatId(front ?? '');
  const waiting = waitingChats(get()).filter((id) => isPrivateChatId(id) || !isPrivate);
  if (waiting.length === 0 || isHalfWritten(front)) return;
  const node = findNode(tree, selectedNodeId);
  const theirs = node && isClientNode(node) && privateChatId(clientIdOf(node), uniqueIdOf(node));
  await showChat(waiting.find((id) => id === theirs) ?? waiting.find(isPrivateChatId) ?? waiting[0]);
}

export async function loadShownChat(): Promise<void> {
  const id = get().activeChatChannelId;
  if (!id || hasRoute()) return;
  if (await loadInto('chatMessages', id)) set({ loadedChat: id });
}

/** False when nothing came, or it is no longer wanted. */
async function loadInto(field: 'chatMessages' | 'serverLog', chatId: string): Promise<boolean> {
  const stillHere = sameConnection();
  const before = new Set(get()[field]);
  const answer = await orvaneInvoke('chat:get-messages', chatId).catch(() => null);
  if (!answer || !stillHere() || (field === 'chatMessages' && chatId !== get().activeChatChannelId)) return false;
  const ids = new Set(answer.map(({ id }) => id));
  const meanwhile = get()[field].filter((message) => !before.has(message) && !ids.has(message.id));
  const shown = new Map(get()[field].map((message) => [message.id, message]));
  const loaded = answer.filter((message) => !isMessageIgnored(message, get().tree));
  const all = [...loaded.map((message) => shown.get(message.id) ?? asShown(message, chatId)), ...meanwhile];
  set({ [field]: field === 'serverLog' ? all.slice(-KEPT_LOG_LINES) : all });
  return true;
}

export function asShown(message: ChatMessage, channelId: string): ChatMessage {
  const own = ownNode(get().tree);
  const mayCall = !message.own && !message.system && readFlag(HIGHLIGHT_NAME_KEY, true);
  const highlighted = mayCall && isHighlighted(message.text, highlightWords(), own && nicknameOf(own));
  return { ...message, channelId, ...(highlighted && { highlighted }) };
}

async function keepTabs(keep: (id: string) => boolean): Promise<void> {
  const { chatTabs, unreadChatTabs, activeChatChannelId: shown } = get();
  const kept = [SERVER_CHAT, ...chatTabs.filter((id) => id !== SERVER_CHAT && keep(id))];
  if (kept.join() !== chatTabs.join())
    set({ chatTabs: kept, unreadChatTabs: unreadChatTabs.filter((id) => kept.includes(id)) });
  if (!shown || !kept.includes(shown)) await showChat(kept[0]);
}

/** What was begun in them is given up. */
function closeChats(ids: string[]): Promise<void> {
  for (const id of ids) if (id !== SERVER_CHAT) dropDraft(draftPlace(get(), id));
  for (const channelId of isConnected() ? ids.filter(isPrivateChatId) : []) {
    orvaneInvoke('connection:send-private-chat-status', { channelId, status: 'closed', ...here() }).catch(() => {});
  }
  return keepTabs((id) => !ids.includes(id));
}

/** After a new tree: the tabs of deleted channels go, those of renamed ones follow. */
export function reconcileChatTabs(old: TreeNode[]): void {
  const { tree, activeChatChannelId: shown } = get();
  // Where the user is, they may want to write.
  const own = ownChannelId(tree);
  if (own && own !== ownChannelId(old)) set(withTab(get(), own));
  // Else the rest of what somebody writes there, and the Enter key, would go to the whole server.
  const isBeingWritten = (id: string) => id === shown && (get().isWriting || holdsWords(draftPlace(get(), id)));
  void keepTabs((id) => isPrivateChatId(id) || findNode(tree, id) !== undefined || isBeingWritten(id));
  for (const id of get().chatTabs) {
    const partner = findClientByUniqueId(tree, uniqueIdOfChat(id) ?? '');
    const node = findNode(tree, id);
    const label = partner ? nicknameOf(partner) : node && channelLabel(node);
    if (label && label !== get().chatTabLabels[id]) set(withTab(get(), id, label));
  }
}

export function labelServerChat(): void {
  const { serverInfo, chatTabs } = get();
  if (chatTabs.includes(SERVER_CHAT)) set(withTab(get(), SERVER_CHAT, serverInfo?.name));
}

/** The change that puts the old active server's tabs aside and takes out the new one's. */
export function chatOfConnections(
  connections: ConnectionTabInfo[],
  staying: ConnectionTabInfo[],
  activeId: string | null,
  isSameServer: boolean,
): Partial<typeof EMPTY> {
  const {
    activeConnectionId: oldId,
    chatByConnection: saved,
    chatTabs,
    chatTabLabels,
    unreadChatTabs,
    activeChatChannelId,
  } = get();
  const shown = { chatTabs, chatTabLabels, unreadChatTabs, activeChatChannelId };
  const isNewVisit = ({ id, visit }: ConnectionTabInfo) => tabOf(id)?.visit !== visit;
  const tabsOf = (tab: ConnectionTabInfo) => {
    const chats = staying.includes(tab) ? (tab.id === oldId ? shown : saved[tab.id]) : undefined;
    return chats && isNewVisit(tab) ? withoutNumbers(chats) : (chats ?? chatsBefore(tab));
  };
  const background = connections.filter((tab) => tab.id !== activeId && tabsOf(tab));
  const chatByConnection = Object.fromEntries(background.map((tab) => [tab.id, tabsOf(tab)]));
  const active = connections.find(({ id }) => id === activeId);
  if (isSameServer && !(active && isNewVisit(active))) return { chatByConnection };
  const tabs = activeId === null ? NO_TABS : (active && tabsOf(active)) || FIRST_TABS;
  if (isSameServer && tabs.activeChatChannelId === activeChatChannelId) return { ...tabs, chatByConnection };
  return { ...EMPTY, ...tabs, unreadChatTabs: unreadOf(tabs), chatByConnection };
}
