// Only the main window takes messages. Another one that shows the tree is told which chats are unread.
import type { MainStore } from '.';
import { asList, asRecord, followSetting, readJson, writeJson } from '../lib/settings';
import { get, set, subscribe } from './access';

const UNREAD_KEY = 'orvane.chat.unread';

let shared: string[] | undefined;

export function shareUnread({ unreadChatTabs: ids, activeConnectionId: connectionId }: MainStore): void {
  if (ids === shared) return;
  if (ids.length + (shared?.length ?? 1) > 0) writeJson(UNREAD_KEY, { connectionId, ids });
  shared = ids;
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
