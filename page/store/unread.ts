// Only the main window takes messages. The others are told what waits to be read: one that shows the tree marks it there,
// and one that leaves a server names the people whose words would be lost.
import type { MainStore } from '.';
import { asList, asRecord, followSetting, readJson, writeSetting } from '../lib/settings';
import { isPrivateChatId } from '../services/chat/chat-ids';
import { hasRoute } from '../window/windows';
import { get, set, subscribe, tabOf } from './access';

const UNREAD_KEY = 'orvane.chat.unread';

let seen: Partial<MainStore> = {};
let shared = '';
let isDue = false;

type People = Record<string, string[] | undefined>;

/** Who has written privately, by the server's tab. */
function waitingPeople({ activeConnectionId, chatByConnection, unreadChatTabs, chatTabLabels }: MainStore): People {
  const all = { ...chatByConnection, [activeConnectionId ?? '']: { unreadChatTabs, chatTabLabels } };
  const named = Object.entries(all).map(([id, chats]) => [
    id,
    chats?.unreadChatTabs.filter(isPrivateChatId).map((chat) => chats.chatTabLabels[chat] ?? chat),
  ]);
  return Object.fromEntries(named);
}

export function shareUnread(now: MainStore): void {
  if (now.unreadChatTabs === seen.unreadChatTabs && now.chatByConnection === seen.chatByConnection) return;
  seen = now;
  if (!isDue) queueMicrotask(share);
  isDue = true;
}

/** Once for all that comes together. */
function share(): void {
  isDue = false;
  const { unreadChatTabs: ids, activeConnectionId: connectionId } = get();
  const news = JSON.stringify({ connectionId, ids, people: waitingPeople(get()) });
  if (news !== shared) writeSetting(UNREAD_KEY, (shared = news));
}

/** Whose words end with that connection, or with all. What a server has taken leave of by itself stays. */
export function unreadPeople(connectionId?: string): string[] {
  const people = hasRoute() ? (asRecord(asRecord(readJson(UNREAD_KEY)).people) as People) : waitingPeople(get());
  if (!connectionId) return Object.values(people).flatMap((names) => names ?? []);
  return (tabOf(connectionId)?.state === 'connected' && people[connectionId]) || [];
}

export function followUnread(): void {
  const take = () => {
    const { connectionId, ids } = asRecord(readJson(UNREAD_KEY));
    if (connectionId === get().activeConnectionId) set({ unreadChatTabs: asList(ids).map(String) });
  };
  followSetting(UNREAD_KEY, take);
  // The main window may have told before this one has turned to the same server, or knows of any.
  subscribe((now, before) => now.activeConnectionId !== before.activeConnectionId && take());
}
