// The contact book: how it is stored and changed. What follows from it stands in rules.ts.
import { useSyncExternalStore } from 'react';
import {
  asList,
  asRecord,
  asText,
  cachedJson,
  followSetting,
  readText,
  writeJson,
  writeSetting,
} from '../../lib/settings';

const CONTACTS_KEY = 'orvane.contacts.v1';
const DEFAULTS_KEY = 'orvane.contacts.defaults.v1';
const CHANGED = 'orvane-contacts-changed';
const SEEN_STEP_MS = 30_000;
// People come and go all day, and until the program ends the web view's journal keeps every book that was replaced: so
// a megabyte a day at most for who was seen when.
const FIRST_PAUSE_MS = 60_000;
const PAUSE_MS_PER_CHARACTER = 86;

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

/** What the stored book doesn't know yet. */
const sightings = new Map<string, Pick<Contact, 'nickname' | 'lastSeenAt' | 'lastSeenServer'>>();
let storing: number | undefined;
let notBefore = 0;

function write(book: ContactBook): void {
  const text = JSON.stringify(
    [...book.values()].map((contact) => ({ ...contact, ...sightings.get(contact.uniqueId) })),
  );
  clearTimeout(storing);
  storing = undefined;
  notBefore = performance.now() + text.length * PAUSE_MS_PER_CHARACTER;
  sightings.clear();
  writeSetting(CONTACTS_KEY, text, CHANGED);
}

export const subscribeContacts = (changed: () => void) => followSetting([CONTACTS_KEY, DEFAULTS_KEY], changed);
export const useContactBook = () => useSyncExternalStore(subscribeContacts, contactBook);

export function findContact(uniqueId: string | null | undefined, book = contactBook()): Contact | undefined {
  return uniqueId ? book.get(normalizeUniqueId(uniqueId)) : undefined;
}

export const getDefaults = cachedJson(DEFAULTS_KEY, normalizeDefaults);
export const setDefaults = (defaults: ContactDefaults) => writeJson(DEFAULTS_KEY, normalizeDefaults(defaults), CHANGED);

export function upsertContact(uniqueId: string, patch: Partial<Contact>): Contact {
  if (!normalizeUniqueId(uniqueId)) throw new Error('uniqueId required');
  const stored = findContact(uniqueId);
  const old = stored && { ...stored, ...sightings.get(stored.uniqueId) };
  const given = Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined));
  const nickname = patch.nickname?.trim() || old?.nickname;
  const contact = normalizeContact({ ...(old ?? getDefaults()), ...given, uniqueId, nickname });
  sightings.delete(contact.uniqueId);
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

/** Stored now and then; see `storeSightings`. */
export function touchLastSeen(seen: { uniqueId: string; nickname: string }[], serverName?: string | null): void {
  const now = Date.now();
  for (const { uniqueId, nickname } of seen) {
    const stored = findContact(uniqueId);
    if (!stored) continue;
    const old = { ...stored, ...sightings.get(stored.uniqueId) };
    const news = {
      nickname: nickname || old.nickname,
      lastSeenServer: serverName || old.lastSeenServer,
      lastSeenAt: Math.abs(now - (old.lastSeenAt ?? 0)) < SEEN_STEP_MS ? old.lastSeenAt : now,
    };
    if (Object.entries(news).some(([name, value]) => old[name as keyof Contact] !== value))
      sightings.set(stored.uniqueId, news);
  }
  if (sightings.size > 0)
    storing ??= window.setTimeout(storeSightings, Math.max(FIRST_PAUSE_MS, notBefore - performance.now()));
}

/** When a server is left, and for somebody who looks at the book. */
export function storeSightings(): void {
  if (sightings.size > 0) write(contactBook());
}
