// Which servers of the public list are shown.
import type { WeblistServer } from '../../contract';

export const MATCHES = ['contains', 'starts', 'equals'] as const;

export interface Filter {
  nameQuery: string;
  nameMatch: (typeof MATCHES)[number];
  hideEmpty: boolean;
  hideFull: boolean;
  usersEnabled: boolean;
  usersMin: number;
  usersMax: number;
  slotsEnabled: boolean;
  slotsMin: number;
  slotsMax: number;
  /** Null for any. */
  passwordOnly: boolean | null;
  createChannelsOnly: boolean | null;
}

export const ANY_SERVER: Filter = {
  nameQuery: '',
  nameMatch: 'contains',
  hideEmpty: false,
  hideFull: true,
  usersEnabled: false,
  usersMin: 1,
  usersMax: 100,
  slotsEnabled: false,
  slotsMin: 0,
  slotsMax: 512,
  passwordOnly: null,
  createChannelsOnly: null,
};

export const addressOf = ({ ip, port }: WeblistServer) => (/^[^[].*:/.test(ip) ? `[${ip}]:${port}` : `${ip}:${port}`);

const NAME_TESTS = {
  contains: (name: string, query: string) => name.includes(query),
  starts: (name: string, query: string) => name.startsWith(query),
  equals: (name: string, query: string) => name === query,
};

export function passes(server: WeblistServer, filter: Filter): boolean {
  const { clients_online: users, max_clients: slots } = server;
  const query = filter.nameQuery.trim().toLowerCase();
  return !(
    (query && !NAME_TESTS[filter.nameMatch](server.name.toLowerCase(), query)) ||
    (filter.hideEmpty && users <= 0) ||
    (filter.hideFull && isFull(server)) ||
    (filter.usersEnabled && (users < filter.usersMin || users > filter.usersMax)) ||
    (filter.slotsEnabled && (slots < filter.slotsMin || slots > filter.slotsMax)) ||
    (filter.passwordOnly !== null && filter.passwordOnly !== Boolean(server.has_password)) ||
    (filter.createChannelsOnly !== null && filter.createChannelsOnly !== Boolean(server.can_create_channels))
  );
}

export const isFull = ({ clients_online: users, max_clients: slots }: WeblistServer) => slots > 0 && users >= slots;

/** In percent. */
export const fillOf = ({ clients_online: users, max_clients: slots }: WeblistServer) =>
  slots > 0 ? Math.min(100, Math.round((users / slots) * 100)) : 0;

export const activeFilters = (filter: Filter) =>
  [filter.usersEnabled, filter.slotsEnabled, filter.passwordOnly !== null, filter.createChannelsOnly !== null].filter(
    Boolean,
  ).length;

/** The first letter or digit. */
export const monogramOf = (name: string) => /[\p{L}\p{N}]/u.exec(name)?.[0].toUpperCase() ?? '?';
