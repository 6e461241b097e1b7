// What the actions of all context menus share.
import type { Person, TreeNode, Visit, WhisperTarget } from '../contract';
import { t } from '../i18n';
import { type MainStore, mainStore } from '../store';
import { copyText } from '../window/prompt';

export interface Subject {
  node: TreeNode;
  /** As it was when the entry was chosen. */
  store: MainStore;
  /** For every command: by then another server may be shown, or the tab have entered another one. */
  at: Visit;
  /** Ends when the node or its server is gone. */
  gone: AbortSignal;
  /** What the entry's id has behind the action's name, where that ends with a dot. */
  argument: string;
}

export type Actions = Record<string, (subject: Subject) => unknown>;

export class NotAvailable extends Error {
  constructor(what: string) {
    super(t('action.notAvailable', { what }));
  }
}

/** Ends the action with a warning when the value is missing; `action` is the key of its name. */
export function needed<T>(value: T | null | undefined, action: string): T {
  if (!value) throw new NotAvailable(t(action));
  return value;
}

export const copy = (name: string, text: string) => copyText(t('action.copyName', { what: t(name) }), text);
export const copyUniqueId = (name: string, id?: string | null) => copy(name, needed(id, 'action.copyUniqueId'));

export function whisperTargetOf(person: Person & { nickname: string }, at: Visit): WhisperTarget {
  const { clientId, nickname: label } = person;
  return {
    ...{ userId: `u-${clientId}`, nickname: label, label, clientIds: [clientId], channelIds: [], people: [person] },
    ...at,
  };
}

export async function whisperTo(target: WhisperTarget): Promise<void> {
  if (!isWhisperingTo(target)) await mainStore().setWhisper(target);
}

/** Chosen a second time, it ends the whisper. */
export async function toggleWhisperTo(target: WhisperTarget): Promise<void> {
  if (!isWhisperingTo(target)) return whisperTo(target);
  await mainStore().setWhisper(null);
  mainStore().pushLocalEvent(t('whisper.ended', { name: target.label ?? '' }));
}

export function isWhisperingTo({ clientIds, channelIds }: Pick<WhisperTarget, 'clientIds' | 'channelIds'>): boolean {
  const { whisperHeld, whisperTarget: now } = mainStore().voiceState;
  return Boolean(
    whisperHeld && now && !now.listId && `${now.clientIds}/${now.channelIds}` === `${clientIds}/${channelIds}`,
  );
}
