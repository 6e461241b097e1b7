// Which contacts are listed, and in which order.
import type { TreeNode } from '../../contract';
import { compareValues } from '../../lib/compare';
import type { Contact, ContactStatus } from '../../services/contacts/contacts';
import { findClientByUniqueId } from '../../services/tree/nodes';
import { matchesSearch } from '../../ui';

export const STATUSES: readonly ContactStatus[] = ['friend', 'acquaintance', 'blocked'];
export type Filter = 'all' | ContactStatus;

export const isOnline = (tree: TreeNode[], { uniqueId }: Contact) => findClientByUniqueId(tree, uniqueId) !== undefined;

export const nameOf = ({ customName, nickname, uniqueId }: Contact) =>
  customName.trim() || nickname || uniqueId.slice(0, 12);

export function listed(contacts: Iterable<Contact>, filter: Filter, search: string, tree: TreeNode[]) {
  const rankOf = (contact: Contact) =>
    (isOnline(tree, contact) ? 0 : STATUSES.length) + STATUSES.indexOf(contact.status);
  return [...contacts]
    .filter((contact) => filter === 'all' || contact.status === filter)
    .filter(({ nickname, customName, phoneticName, uniqueId }) =>
      matchesSearch(search, nickname, customName, phoneticName, uniqueId),
    )
    .sort((a, b) => rankOf(a) - rankOf(b) || compareValues(nameOf(a), nameOf(b)));
}
