// What the user has begun to write, in each chat of each server and about its people.
import type { MainStore } from '.';
import type { Visit } from '../contract';
import { clientIdOfChat } from '../services/chat/chat-ids';
import * as drafts from '../window/drafts';
import { get } from './access';

/**
 * By the address: a tab keeps its id when it enters another server, and whoever was thrown out of one comes back in
 * another tab. A person's number means nobody then.
 */
export function draftPlace(
  { connections, activeConnectionId }: Pick<MainStore, 'connections' | 'activeConnectionId'>,
  chatId: string | null,
  connectionId = activeConnectionId,
): string {
  const address = connections.find(({ id }) => id === connectionId)?.address;
  const isByNumber = chatId !== null && clientIdOfChat(chatId) !== undefined;
  return drafts.draftPlace(address ?? '', 'chat', chatId, isByNumber ? connectionId : '');
}

/** For what is written about something else on that server. */
export const draftPlaceAt = ({ connectionId }: Visit, ...about: (string | undefined)[]) =>
  drafts.draftPlace(get().connections.find(({ id }) => id === connectionId)?.address ?? '', ...about);

export const draftIn = (place: string) => (drafts.draftIn(place) as string | undefined) ?? '';
export const keepDraft = (place: string, text: string) => drafts.keepDraft(place, text || undefined);

/** The chat has got another id. */
export const { moveDraft } = drafts;
