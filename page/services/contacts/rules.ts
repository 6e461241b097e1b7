// What being a contact changes: the name shown, and what is ignored.
import type { ChatMessage, TreeNode } from '../../contract';
import { t } from '../../i18n';
import { formatDate } from '../../ui/texts';
import { clientIdOfChat, isPrivateMessage, uniqueIdOfChat } from '../chat/chat-ids';
import { clientNodes, findClient, isClientNode, nicknameOf, uniqueIdOf } from '../tree/nodes';
import { type Contact, findContact } from './contacts';

/** Some names are made of characters that show nothing. */
const visible = (name: string) => (/^[\p{DI}\p{Cf}\s\u2800]*$/u.test(name) ? t('common.unknown') : name.trim());

export function contactDisplayName(nickname: string, contact?: Contact): string {
  const name = visible(nickname);
  if (!contact || contact.displayMode === 'nickname-only') return name;
  const custom = contact.customName.trim() || name;
  return contact.displayMode === 'custom-only' ? custom : `[${custom}] ${name}`;
}

function replaceLast(text: string, old: string, by: string): string | undefined {
  const at = old ? text.lastIndexOf(old) : -1;
  return at < 0 ? undefined : text.slice(0, at) + by + text.slice(at + old.length);
}

/** The node's name keeps its group tags and away message around the contact's name. */
export function contactTreeLabel(node: TreeNode, contact?: Contact): string {
  if (!contact) return isClientNode(node) ? visible(node.name) : node.name;
  const away = ` (${node.meta?.awayMessage?.trim()})`;
  const suffix = node.meta?.awayMessage && node.name.endsWith(away) ? away : '';
  const shown = contactDisplayName(nicknameOf(node), contact);
  const label = replaceLast(node.name.slice(0, node.name.length - suffix.length), nicknameOf(node), shown);
  return label === undefined ? shown : label + (contact.ignore.awayMessage ? '' : suffix);
}

function senderOf(message: ChatMessage, tree: TreeNode[]): string | undefined {
  const author = message.author.trim().toLowerCase();
  return (
    message.authorUid ||
    uniqueIdOfChat(message.channelId) ||
    uniqueIdOf(findClient(tree, clientIdOfChat(message.channelId))) ||
    uniqueIdOf(clientNodes(tree).find((node) => nicknameOf(node).trim().toLowerCase() === author))
  );
}

export function isMessageIgnored(message: ChatMessage, tree: TreeNode[]): boolean {
  if (message.own || message.system) return false;
  const ignore = findContact(senderOf(message, tree))?.ignore;
  return Boolean(isPrivateMessage(message) ? ignore?.privateChat : ignore?.serverChannelChat);
}

export function isPokeIgnored(uniqueId?: string): boolean {
  const contact = findContact(uniqueId);
  return Boolean(contact?.ignore.poke) || contact?.status === 'blocked';
}

/** Undefined for somebody who is no contact. */
export function isWhisperAllowed(uniqueId?: string): boolean | undefined {
  const contact = findContact(uniqueId);
  return contact && contact.status !== 'blocked' && contact.whisper === 'allow';
}

export const shortName = (name: string) => (name.length > 28 ? `${name.slice(0, 26)}…` : name);

export function lastSeenText({ lastSeenAt, lastSeenServer }: Contact): string {
  if (!lastSeenAt) return t('contacts.notSeenYet');
  const date = formatDate(lastSeenAt, 'paddedDate');
  return lastSeenServer ? t('contacts.lastSeenOn', { date, server: shortName(lastSeenServer) }) : date;
}
