// Where the half-written texts of chats and about people are kept.
import type { MainStore } from '.';
import type { Visit } from '../contract';
import { clientIdOfChat } from '../services/chat/chat-ids';
import * as drafts from '../window/drafts';
import { tabOf } from './access';

export function draftPlace(
  { connections, activeConnectionId }: Pick<MainStore, 'connections' | 'activeConnectionId'>,
  chatId: string | null,
  connectionId = activeConnectionId,
): string {
  const tab = connections.find(({ id }) => id === connectionId);
  // Somebody's number is another's on the next visit.
  const visit = clientIdOfChat(chatId ?? '') ? [connectionId, tab?.visit] : [];
  return drafts.draftPlace(tab, 'chat', chatId, ...visit);
}

/** For what is written about something else on that server. */
export const draftPlaceAt = ({ connectionId }: Visit, ...about: (string | undefined)[]) =>
  drafts.draftPlace(tabOf(connectionId), ...about);

export const draftIn = (place: string) => (drafts.draftIn(place) as string | undefined) ?? '';
