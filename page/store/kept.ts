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
const allKept = () => asRecord(keptInSession(CHATS_KEY));

/** As the page before this one had them, or this one before the tab has been at another server. */
export function chatsBefore(tab: ConnectionTabInfo): ChatTabs | undefined {
  const kept = allKept()[placeOf(tab)] as (ChatTabs & { visit?: number }) | undefined;
  if (!kept || kept.visit === tab.visit) return kept;
  // Somebody's number is another's by now.
  const isTheirs = (id: string) => clientIdOfChat(id) === undefined;
  const [chatTabs, unreadChatTabs] = [kept.chatTabs, kept.unreadChatTabs].map((ids) => ids.filter(isTheirs));
  const shown = kept.activeChatChannelId ?? SERVER_CHAT;
  return { ...kept, chatTabs, unreadChatTabs, activeChatChannelId: isTheirs(shown) ? shown : SERVER_CHAT };
}

const CHATS = [
  'connections',
  'chatByConnection',
  'chatTabs',
  'chatTabLabels',
  'unreadChatTabs',
  'activeChatChannelId',
] as const;

function keepChats(now: MainStore, before: MainStore): void {
  if (now.sidePanelView !== before.sidePanelView) keepInSession(PANEL_KEY, now.sidePanelView);
  if (now.connections.length === 0 || CHATS.every((field) => now[field] === before[field])) return;
  const { connections, activeConnectionId, chatByConnection } = now;
  const { chatTabs, chatTabLabels, unreadChatTabs, activeChatChannelId } = now;
  const shown = { chatTabs, chatTabLabels, unreadChatTabs, activeChatChannelId };
  const chatsOf = (id: string) => (id === activeConnectionId ? shown : chatByConnection[id]);
  const kept = allKept();
  for (const tab of connections) if (chatsOf(tab.id)) kept[placeOf(tab)] = { ...chatsOf(tab.id), visit: tab.visit };
  keepInSession(CHATS_KEY, kept);
}

/** Who leaves a server leaves what was said there. One that throws them out, or is lost, takes nothing. */
export function forgetChats(tab: ConnectionTabInfo): void {
  const { [placeOf(tab)]: _, ...others } = allKept();
  keepInSession(CHATS_KEY, others);
}

export function followChats(): void {
  if (keptInSession(PANEL_KEY) === 'chat') set({ sidePanelView: 'chat' });
  subscribe(keepChats);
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
