// What the user has begun to write, in each chat of each server and about its people.
import type { MainStore } from '.';
import type { ConnectionTabInfo, Visit } from '../contract';
import { clientIdOfChat } from '../services/chat/chat-ids';
import * as drafts from '../window/drafts';
import { get } from './access';

/** By the address too, since a tab keeps its id when it enters another server. Two tabs may be on the same one. */
export function draftPlace(
  { connections, activeConnectionId }: Pick<MainStore, 'connections' | 'activeConnectionId'>,
  chatId: string | null,
  connectionId = activeConnectionId,
): string {
  const address = connections.find(({ id }) => id === connectionId)?.address;
  return drafts.draftPlace(address ?? '', 'chat', chatId, connectionId);
}

/**
 * Whoever was thrown out of a server comes back in another tab. That one takes over what no tab on the server has any
 * more, but for people's numbers: they mean nobody now.
 */
export function takeOverDrafts(connections: ConnectionTabInfo[]): void {
  const isNew = ({ id, address }: ConnectionTabInfo) =>
    !get().connections.some((tab) => tab.id === id && tab.address === address);
  for (const { id: activeConnectionId, address } of connections.filter(isNew)) {
    for (const place of drafts.draftPlaces()) {
      const [server, subject, chatId, owner] = JSON.parse(place) as (string | null)[];
      const isLeft = !connections.some((tab) => tab.id === owner && tab.address === address);
      if (server !== address || subject !== 'chat' || !chatId || clientIdOfChat(chatId) || !isLeft) continue;
      const here = draftPlace({ connections, activeConnectionId }, chatId);
      if (!draftIn(here)) moveDraft(place, here);
    }
  }
}

/** For what is written about something else on that server. */
export const draftPlaceAt = ({ connectionId }: Visit, ...about: (string | undefined)[]) =>
  drafts.draftPlace(get().connections.find(({ id }) => id === connectionId)?.address ?? '', ...about);

export const draftIn = (place: string) => (drafts.draftIn(place) as string | undefined) ?? '';

/** The chat has got another id. */
export const { moveDraft } = drafts;
