// Who whispered to the user lately, as far as the user wants it to be remembered.
import type { Person, Visit } from '../../contract';
import { clamp } from '../../lib/numbers';
import {
  asList,
  asRecord,
  followSetting,
  readFlag,
  readJson,
  readNumber,
  readText,
  useStoredText,
  writeJson,
} from '../../lib/settings';
import { contactBook, subscribeContacts } from '../contacts/contacts';
import { isWhisperAllowed } from '../contacts/rules';

/** Written by another window to have the history shown. */
export const HISTORY_ASKED_KEY = 'orvane.requestOpenWhisperHistory';
const KEY = 'orvane.whisperHistory';
const CHANGED = 'orvane-whisper-history-changed';
const SETTINGS = 'orvane.settings.whisper.';
const RIGHTS = `${SETTINGS}incomingRights`;
const KEPT = 40;

export interface Whisperer extends Person, Visit {
  nickname: string;
  /** In milliseconds. */
  lastAt: number;
}

export const notifiesOfWhispers = () => readFlag(`${SETTINGS}notifySound`, true);
export const opensHistoryItself = () => readFlag(`${SETTINGS}autoOpenHistory`, true);

/** In minutes. */
export const historyLifetime = () => clamp(Math.round(readNumber(`${SETTINGS}historyTtlMinutes`, 5)), 1, 120);

function pruned(entries: Whisperer[], now: number): Whisperer[] {
  return entries.filter(({ lastAt }) => lastAt >= now - historyLifetime() * 60_000).slice(0, KEPT);
}

export function whisperHistory(now = Date.now()): Whisperer[] {
  const entries = asList(readJson(KEY)).filter((entry): entry is Whisperer => {
    const { clientId, nickname, lastAt } = asRecord(entry);
    return typeof clientId === 'number' && typeof nickname === 'string' && typeof lastAt === 'number';
  });
  return pruned(entries, now);
}

/** Whether whispers are heard; from people with these unique ids the opposite holds. */
export function incomingWhispers(): { heard: boolean; exceptions: string[] } {
  const rights = readText(RIGHTS);
  if (rights === 'deny-all') return { heard: false, exceptions: [] };
  const heard = rights !== 'contacts-deny';
  return { heard, exceptions: [...contactBook().keys()].filter((id) => isWhisperAllowed(id) !== heard) };
}

export function followIncomingWhispers(changed: () => void): () => void {
  const ends = [subscribeContacts(changed), followSetting(RIGHTS, changed)];
  return () => ends.forEach((end) => end());
}

/** Whether a whisper may be told of, by the user's rules and the contact book. */
export function mayRecordWhisper(uniqueId: string | undefined): boolean {
  const rights = readText(RIGHTS);
  if (rights === 'deny-all') return false;
  return isWhisperAllowed(uniqueId) ?? rights !== 'contacts-deny';
}

/** One entry for each person on each visit: whoever answers does so on that server, as whom they were spoken to. */
export const whispererKey = ({ visit, clientUniqueId, clientId }: Omit<Whisperer, 'lastAt'>) =>
  `${visit} ${clientUniqueId || clientId}`;

export function recordWhisper(whisperer: Omit<Whisperer, 'lastAt'>, now = Date.now()): void {
  const others = whisperHistory(now).filter((entry) => whispererKey(entry) !== whispererKey(whisperer));
  writeJson(KEY, pruned([{ ...whisperer, lastAt: now }, ...others], now), CHANGED);
}

export function useWhisperHistory(now: number): Whisperer[] {
  useStoredText(KEY);
  return whisperHistory(now);
}
