// How many offline messages wait unread on each server.
import { orvaneInvoke } from '../bridge';
import { t } from '../i18n';
import { hasRoute } from '../window/windows';
import { get, sameConnection, set } from './access';
import { pushLocalEvent } from './event-log';

export const offlineMessagesSlice = {
  /** By connection; without a number until the server has been asked. */
  unreadOfflineMessages: {} as Record<string, number | undefined>,
};

export const unreadHere = ({ unreadOfflineMessages, activeConnectionId }: ReturnType<typeof get>): number =>
  unreadOfflineMessages[activeConnectionId ?? ''] ?? 0;

export function takeUnreadOfflineMessages({ connectionId, unread }: { connectionId: string; unread: number }): void {
  set({ unreadOfflineMessages: { ...get().unreadOfflineMessages, [connectionId]: unread } });
}

/** Of the active connection; only the main window shows them. */
export async function countOfflineMessages(): Promise<void> {
  const connectionId = get().activeConnectionId;
  if (hasRoute() || connectionId === null) return;
  const stillHere = sameConnection();
  const messages = await orvaneInvoke('connection:list-offline-messages').catch(() => null);
  if (!messages || !stillHere()) return;
  const unread = messages.filter(({ read }) => !read).length;
  takeUnreadOfflineMessages({ connectionId, unread });
  if (unread > 0) pushLocalEvent(t('adminTools.unreadNotice', { count: unread }));
}
