import { findContact } from '../services/contacts/contacts';
import { privateChatId } from '../services/chat/chat-ids';
import { findClientByUniqueId, nicknameOf } from '../services/tree/nodes';
import type { MainStore } from '.';
import { get } from './access';

type Known = Pick<MainStore, 'tree' | 'chatTabLabels'>;

/** What the program itself knows an account as. What a text of others calls somebody is only its author's word. */
export function nameOfAccount(uniqueId: string, { tree, chatTabLabels }: Known = get()): string | undefined {
  const present = findClientByUniqueId(tree, uniqueId);
  if (present) return nicknameOf(present);
  return findContact(uniqueId)?.nickname || chatTabLabels[privateChatId(undefined, uniqueId)];
}

/** For a place that shows nothing but letters: nothing when the account is unknown and what is said to be its id is none. */
export const wordsForAccount = (uniqueId: string) =>
  nameOfAccount(uniqueId) ?? (isUniqueId(uniqueId) ? uniqueId : undefined);

/** Nobody can write a name that looks like one. */
export const isUniqueId = (text: string) => /^[\w+/]{27}=$/.test(text);
