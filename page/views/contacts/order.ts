// Which contacts are listed, and in which order.
import type { TreeNode } from '../../contract';
import { compareValues } from '../../lib/compare';
import type { Contact, ContactStatus } from '../../services/contacts/contacts';
import { clientIdOf, clientNodes, uniqueIdOf } from '../../services/tree/nodes';
import { matchesSearch } from '../../ui';

export const STATUSES: readonly ContactStatus[] = ['friend', 'acquaintance', 'blocked'];
export type Filter = 'all' | ContactStatus;

/** Client ids by unique id. */
export function onlineClients(tree: TreeNode[]): Map<string, number> {
  return new Map(
    clientNodes(tree).flatMap((node) => {
      const [uniqueId, clientId] = [uniqueIdOf(node), clientIdOf(node)];
      return uniqueId && clientId ? [[uniqueId, clientId]] : [];
    }),
  );
}

export const nameOf = ({ customName, nickname, uniqueId }: Contact) =>
  customName.trim() || nickname || uniqueId.slice(0, 12);

export function listed(contacts: Iterable<Contact>, filter: Filter, search: string, online: Map<string, number>) {
  const rankOf = (contact: Contact) =>
    (online.has(contact.uniqueId) ? 0 : STATUSES.length) + STATUSES.indexOf(contact.status);
  return [...contacts]
    .filter((contact) => filter === 'all' || contact.status === filter)
    .filter(({ nickname, customName, phoneticName, uniqueId }) =>
      matchesSearch(search, nickname, customName, phoneticName, uniqueId),
    )
    .sort((a, b) => rankOf(a) - rankOf(b) || compareValues(nameOf(a), nameOf(b)));
}
