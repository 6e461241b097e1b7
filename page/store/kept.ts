// The open chats and the log: nobody but the main window knows them, and its page may be ended and loaded anew.
import type { MainStore } from '.';
import type { ConnectionTabInfo, EventLogEntry } from '../contract';
import { asList, asRecord } from '../lib/settings';
import { keepInSession, keptInSession } from '../lib/outlive';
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
export const chatsBefore = (tab: ConnectionTabInfo) => allKept()[placeOf(tab)] as ChatTabs | undefined;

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
  const news = connections.map((tab) => [placeOf(tab), chatsOf(tab.id)]);
  keepInSession(CHATS_KEY, { ...allKept(), ...Object.fromEntries(news) });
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
