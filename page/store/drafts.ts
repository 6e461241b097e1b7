// What the user has begun to write, in each chat of each server.
import type { MainStore } from '.';

const drafts = new Map<string, string>();

/** By the address too, since a tab keeps its id when it enters another server. */
export function draftPlace(
  { connections, activeConnectionId }: Pick<MainStore, 'connections' | 'activeConnectionId'>,
  chatId: string | null,
  connectionId = activeConnectionId,
): string {
  const address = connections.find(({ id }) => id === connectionId)?.address;
  return JSON.stringify([connectionId, address, chatId]);
}

export const draftIn = (place: string): string => drafts.get(place) ?? '';

export function keepDraft(place: string, text: string): void {
  if (text) drafts.set(place, text);
  else drafts.delete(place);
}

/** The chat has got another id. */
export function moveDraft(from: string, to: string): void {
  if (!draftIn(from)) return;
  keepDraft(to, draftIn(from));
  keepDraft(from, '');
}
