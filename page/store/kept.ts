// The open chats and the log: nobody but the main window knows them, and its page may be ended and loaded anew.
import type { MainStore } from '.';
import type { ConnectionTabInfo, EventLogEntry } from '../contract';
import { asList, asRecord } from '../lib/settings';
import { keepInSession, keptInSession } from '../lib/outlive';
import { clientIdOfChat, SERVER_CHAT } from '../services/chat/chat-ids';
import { get, set, subscribe } from './access';
import type { ChatTabs } from './chat';

const CHATS_KEY = 'orvane.chats';
const PANEL_KEY = 'orvane.panel';
const LOG_KEY = 'orvane.log';
/** On a busy server lines come quickly, and all are written each time. */
const LOG_PAUSE_MS = 1000;

/** The back end keeps by the same what was said. */
const placeOf = ({ address, identity }: ConnectionTabInfo) => `${address} ${identity}`;
/** With the tab as it was when they last changed. */
interface Kept {
  chats: ChatTabs;
  tab: ConnectionTabInfo;
}
function allKept() {
  keepChats();
  return asRecord(keptInSession(CHATS_KEY)) as Record<string, Kept | undefined>;
}

/** As the page before this one had them, or this one before the tab has been at another server. */
export function chatsBefore(tab: ConnectionTabInfo): ChatTabs | undefined {
  const { chats, tab: before } = allKept()[placeOf(tab)] ?? {};
  return chats && before?.visit !== tab.visit ? withoutNumbers(chats) : chats;
}

/** On the next visit somebody's number is another's. */
export function withoutNumbers(chats: ChatTabs): ChatTabs {
  const isTheirs = (id: string) => clientIdOfChat(id) === undefined;
  const [chatTabs, unreadChatTabs] = [chats.chatTabs, chats.unreadChatTabs].map((ids) => ids.filter(isTheirs));
  const shown = chats.activeChatChannelId ?? SERVER_CHAT;
  return { ...chats, chatTabs, unreadChatTabs, activeChatChannelId: isTheirs(shown) ? shown : SERVER_CHAT };
}

const CHATS = [
  'connections',
  'chatByConnection',
  'chatTabs',
  'chatTabLabels',
  'unreadChatTabs',
  'activeChatChannelId',
] as const;

/** Whether they have changed since they were kept. */
let isDue = false;

/** Once for all that comes together: thousands may write at once, and all chats are written anew each time. */
function followChange(now: MainStore, before: MainStore): void {
  if (now.sidePanelView !== before.sidePanelView) keepInSession(PANEL_KEY, now.sidePanelView);
  if (isDue || now.connections.length === 0 || CHATS.every((field) => now[field] === before[field])) return;
  isDue = true;
  queueMicrotask(keepChats);
}

function keepChats(): void {
  if (!isDue) return;
  isDue = false;
  const { connections, activeConnectionId, chatByConnection } = get();
  const { chatTabs, chatTabLabels, unreadChatTabs, activeChatChannelId } = get();
  const shown = { chatTabs, chatTabLabels, unreadChatTabs, activeChatChannelId };
  const chatsOf = (id: string) => (id === activeConnectionId ? shown : chatByConnection[id]);
  const kept = allKept();
  for (const tab of connections) {
    const chats = chatsOf(tab.id);
    if (chats) kept[placeOf(tab)] = { chats, tab };
  }
  keepInSession(CHATS_KEY, kept);
}

/** Who leaves a server, or is let into another one, leaves what was said there. One that is lost takes nothing. */
export function forgetLeft(connections: ConnectionTabInfo[]): void {
  const kept = allKept();
  for (const [place, { tab }] of Object.entries(kept) as [string, Kept][]) {
    const now = connections.find(({ id }) => id === tab.id);
    const isElsewhere = !now || (now.state === 'connected' && placeOf(now) !== place);
    if (tab.state === 'connected' && isElsewhere) delete kept[place];
  }
  keepInSession(CHATS_KEY, kept);
}

export function followChats(): void {
  if (keptInSession(PANEL_KEY) === 'chat') set({ sidePanelView: 'chat' });
  subscribe(followChange);
}

/** Called once. */
export function followLog(): void {
  let due: number | undefined;
  const keep = () => {
    due = undefined;
    keepInSession(LOG_KEY, get().eventLog);
  };
  set({ eventLog: [...get().eventLog, ...(asList(keptInSession(LOG_KEY)) as EventLogEntry[])] });
  subscribe(({ eventLog }, before) => {
    if (eventLog !== before.eventLog) due ??= window.setTimeout(keep, LOG_PAUSE_MS);
  });
}
