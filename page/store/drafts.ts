// What the user has begun to write, in each chat of each connection.
const drafts = new Map<string, string>();

const placeOf = (connectionId: string | null | undefined, chatId: string | null) =>
  `${connectionId ?? ''} ${chatId ?? ''}`;

export const draftOf = (connectionId: string | null, chatId: string | null): string =>
  drafts.get(placeOf(connectionId, chatId)) ?? '';

export function keepDraft(connectionId: string | null, chatId: string | null, text: string): void {
  if (text) drafts.set(placeOf(connectionId, chatId), text);
  else drafts.delete(placeOf(connectionId, chatId));
}

/** The chat has got another id. */
export function moveDraft(connectionId: string | undefined, from: string, to: string): void {
  const text = drafts.get(placeOf(connectionId, from));
  if (!text) return;
  drafts.delete(placeOf(connectionId, from));
  drafts.set(placeOf(connectionId, to), text);
}
