// Which contacts are listed, and in which order.
import type { Presence } from '../../contract';
import { compareValues } from '../../lib/compare';
import type { Contact, ContactStatus } from '../../services/contacts/contacts';
import { matchesSearch } from '../../ui';

export const STATUSES: readonly ContactStatus[] = ['friend', 'acquaintance', 'blocked'];
export type Filter = 'all' | ContactStatus;

/** Where a letter finds them: on a server where they are, else where they were last seen. `servers`: in front first. */
export const serverFor = ({ uniqueId, lastSeenServer }: Contact, servers: Presence[]) =>
  servers.find(({ uniqueIds }) => uniqueIds.includes(uniqueId)) ??
  servers.find(({ name }) => name === lastSeenServer) ??
  servers.at(0);

export const nameOf = ({ customName, nickname, uniqueId }: Contact) =>
  customName.trim() || nickname || uniqueId.slice(0, 12);

export function listed(contacts: Iterable<Contact>, filter: Filter, search: string, online: Set<string>) {
  const rankOf = (contact: Contact) =>
    (online.has(contact.uniqueId) ? 0 : STATUSES.length) + STATUSES.indexOf(contact.status);
  return [...contacts]
    .filter((contact) => filter === 'all' || contact.status === filter)
    .filter(({ nickname, customName, phoneticName, uniqueId }) =>
      matchesSearch(search, nickname, customName, phoneticName, uniqueId),
    )
    .sort((a, b) => rankOf(a) - rankOf(b) || compareValues(nameOf(a), nameOf(b)));
}
