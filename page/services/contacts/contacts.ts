// The contact book: how it is stored and changed. What follows from it stands in rules.ts.
import { useSyncExternalStore } from 'react';
import { asList, asRecord, asText, cachedJson, followSetting, readJson, readText, writeJson } from '../../lib/settings';

const CONTACTS_KEY = 'orvane.contacts.v1';
const DEFAULTS_KEY = 'orvane.contacts.defaults.v1';
const CHANGED = 'orvane-contacts-changed';
const SEEN_STEP_MS = 30_000;

// The first of each is the default.
const STATUSES = ['acquaintance', 'friend', 'blocked'] as const;
export const DISPLAY_MODES = ['custom-and-nickname', 'custom-only', 'nickname-only'] as const;
export const IGNORE_SWITCHES = ['mute', 'serverChannelChat', 'privateChat', 'poke', 'avatar', 'awayMessage'] as const;

export type ContactStatus = (typeof STATUSES)[number];
type ContactIgnore = Record<(typeof IGNORE_SWITCHES)[number], boolean>;

export interface ContactDefaults {
  status: ContactStatus;
  displayMode: (typeof DISPLAY_MODES)[number];
  ignore: ContactIgnore;
  whisper: 'allow' | 'deny';
}

export interface Contact extends ContactDefaults {
  uniqueId: string;
  nickname: string;
  customName: string;
  phoneticName: string;
  lastSeenAt: number | null;
  lastSeenServer: string | null;
}

const ESCAPES: Record<string, string> = { s: ' ', p: '|', '/': '/', '\\': '\\', n: '\n', r: '\r', t: '\t' };

export const normalizeUniqueId = (id: string) => id.trim().replace(/\\([sp/\\nrt])/g, (_, letter) => ESCAPES[letter]);

const oneOf = <T>(known: readonly T[], value: unknown) => known.find((one) => one === value) ?? known[0];

function normalizeIgnore(stored: unknown): ContactIgnore {
  return Object.fromEntries(IGNORE_SWITCHES.map((name) => [name, Boolean(asRecord(stored)[name])])) as ContactIgnore;
}

function normalizeDefaults(stored: unknown): ContactDefaults {
  const { status, displayMode, ignore, whisper } = asRecord(stored);
  return {
    status: oneOf(STATUSES, status),
    displayMode: oneOf(DISPLAY_MODES, displayMode),
    ignore: normalizeIgnore(ignore),
    whisper: whisper === 'deny' ? 'deny' : 'allow',
  };
}

function normalizeContact(stored: unknown): Contact {
  const { uniqueId, nickname, customName, phoneticName, lastSeenAt, lastSeenServer } = asRecord(stored);
  return {
    uniqueId: normalizeUniqueId(asText(uniqueId)),
    nickname: asText(nickname),
    customName: asText(customName),
    phoneticName: asText(phoneticName),
    ...normalizeDefaults(stored),
    lastSeenAt: typeof lastSeenAt === 'number' ? lastSeenAt : null,
    lastSeenServer: asText(lastSeenServer) || null,
  };
}

type ContactBook = ReadonlyMap<string, Contact>;

/** By unique id; the same map while nothing changes. */
export const contactBook = cachedJson(CONTACTS_KEY, (stored): ContactBook => {
  const contacts = asList(stored).map(normalizeContact);
  return new Map(contacts.filter(({ uniqueId }) => uniqueId).map((contact) => [contact.uniqueId, contact]));
});

const write = (book: ContactBook) => writeJson(CONTACTS_KEY, [...book.values()], CHANGED);

export const subscribeContacts = (changed: () => void) => followSetting([CONTACTS_KEY, DEFAULTS_KEY], changed);
export const useContactBook = () => useSyncExternalStore(subscribeContacts, contactBook);

export function findContact(uniqueId: string | null | undefined, book = contactBook()): Contact | undefined {
  return uniqueId ? book.get(normalizeUniqueId(uniqueId)) : undefined;
}

export const getDefaults = () => normalizeDefaults(readJson(DEFAULTS_KEY));
export const setDefaults = (defaults: ContactDefaults) => writeJson(DEFAULTS_KEY, normalizeDefaults(defaults), CHANGED);

export function upsertContact(uniqueId: string, patch: Partial<Contact>): Contact {
  if (!normalizeUniqueId(uniqueId)) throw new Error('uniqueId required');
  const old = findContact(uniqueId);
  const given = Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined));
  const nickname = patch.nickname?.trim() || old?.nickname;
  const contact = normalizeContact({ ...(old ?? getDefaults()), ...given, uniqueId, nickname });
  write(new Map(contactBook()).set(contact.uniqueId, contact));
  return contact;
}

export function removeContact(uniqueId: string): void {
  const book = new Map(contactBook());
  book.delete(normalizeUniqueId(uniqueId));
  write(book);
}

export function setContactStatus(uniqueId: string, status: ContactStatus, nickname?: string): Contact {
  const blocked = status === 'blocked';
  if (blocked === (findContact(uniqueId)?.status === 'blocked')) return upsertContact(uniqueId, { status, nickname });
  const ignore = normalizeIgnore({ mute: blocked, privateChat: blocked, poke: blocked });
  return upsertContact(uniqueId, { status, nickname, ignore, whisper: blocked ? 'deny' : 'allow' });
}

export function importContacts(list: unknown[], defaults?: unknown): { imported: number; skipped: number } {
  const book = new Map(contactBook());
  const before = book.size;
  for (const contact of list.map(normalizeContact)) {
    if (contact.uniqueId && !book.has(contact.uniqueId)) book.set(contact.uniqueId, contact);
  }
  write(book);
  if (defaults && readText(DEFAULTS_KEY) === null) setDefaults(normalizeDefaults(defaults));
  return { imported: book.size - before, skipped: list.length - (book.size - before) };
}

export function touchLastSeen(seen: { uniqueId: string; nickname: string }[], serverName?: string | null): void {
  const book = new Map(contactBook());
  const now = Date.now();
  let changed = false;
  for (const { uniqueId, nickname } of seen) {
    const old = findContact(uniqueId, book);
    if (!old) continue;
    const news = {
      nickname: nickname || old.nickname,
      lastSeenServer: serverName || old.lastSeenServer,
      lastSeenAt: old.lastSeenAt !== null && now - old.lastSeenAt < SEEN_STEP_MS ? old.lastSeenAt : now,
    };
    changed ||= Object.entries(news).some(([name, value]) => old[name as keyof Contact] !== value);
    book.set(old.uniqueId, { ...old, ...news });
  }
  if (changed) write(book);
}
