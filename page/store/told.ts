// What other windows ask of the main one.
import type { MainStore } from '.';
import type { EventLogEntry, TreeNodeType } from '../contract';
import { topic } from '../window/tell';
import type { Aim } from './go-to';

export const LOGGED = topic<{ text: string; level: EventLogEntry['level'] }>('logged');
export const NODE_CHOSEN = topic<{
  id: string;
  type: TreeNodeType;
  connectionId: string | null;
  turnsChat: boolean;
}>('node-chosen');
export const LED_TO = topic<{ connectionId: string; aim: Aim }>('led-to');
export const CHAT_BEGUN = topic<{ id: string; label?: string; connectionId: string | null }>('chat-begun');
export const RECORDING_TOGGLED = topic('recording-toggled');
/** With what opens the dialog. */
export const DIALOG_ASKED = topic<Partial<MainStore>>('dialog-asked');
/** Another window has changed the music bot that may be shown. */
export const BOT_CHANGED = topic('bot-changed');
/** On which server a window is making a new group; null when it is made or refused. */
export const GROUP_IN_MAKING = topic<string | null>('group-in-making');
/** Somebody looks at the contact book. */
export const CONTACTS_LOOKED_AT = topic('contacts-looked-at');
export const CONTACT_MUTED = topic<{ uniqueId: string; muted: boolean }>('contact-muted');
export const OFFLINE_MESSAGES_COUNTED = topic<{ connectionId: string; unread: number }>('offline-messages-counted');
