// Who whispered to the user lately, as far as the user wants it to be remembered.
import type { TreeNode } from '../../contract';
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
import { clientIdOf, clientNodes, findClientByUniqueId, findNode, uniqueIdOf } from '../tree/nodes';

/** Written by another window to have the history shown. */
export const HISTORY_ASKED_KEY = 'orvane.requestOpenWhisperHistory';
const KEY = 'orvane.whisperHistory';
const CHANGED = 'orvane-whisper-history-changed';
const SETTINGS = 'orvane.settings.whisper.';
const RIGHTS = `${SETTINGS}incomingRights`;
const KEPT = 40;

export interface Whisperer {
  /** A node of the tree, or the client's number. */
  clientId: string;
  /** Tells him from whoever gets that number after him, or has it on another server. */
  uniqueId?: string;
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
    return typeof clientId === 'string' && typeof nickname === 'string' && typeof lastAt === 'number';
  });
  return pruned(entries, now);
}

function uniqueIdBehind(reference: string, tree: TreeNode[]): string | undefined {
  const isNodeId = /^[ub]-/.test(reference);
  const node = findNode(tree, isNodeId ? reference : `u-${reference}`);
  const number = /^\d+$/.test(reference) ? Number(reference) : undefined;
  const found = node ?? clientNodes(tree).find((client) => number !== undefined && clientIdOf(client) === number);
  if (found) return uniqueIdOf(found);
  return !isNodeId && number === undefined && reference.length > 8 ? reference : undefined;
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
export function mayRecordWhisper(reference: string, tree: TreeNode[]): boolean {
  const rights = readText(RIGHTS);
  if (rights === 'deny-all') return false;
  return isWhisperAllowed(uniqueIdBehind(reference, tree)) ?? rights !== 'contacts-deny';
}

/** One entry for each person. */
export const whispererKey = ({ uniqueId, clientId }: Omit<Whisperer, 'lastAt'>) => uniqueId ?? clientId;

export function recordWhisper(whisperer: Omit<Whisperer, 'lastAt'>, now = Date.now()): void {
  const others = whisperHistory(now).filter((entry) => whispererKey(entry) !== whispererKey(whisperer));
  writeJson(KEY, pruned([{ ...whisperer, lastAt: now }, ...others], now), CHANGED);
}

/** The one who whispered, if he is in this tree. */
export function findWhisperer({ uniqueId, clientId }: Whisperer, tree: TreeNode[]): TreeNode | undefined {
  if (!uniqueId) return undefined;
  const node = findNode(tree, clientId);
  return node && uniqueIdOf(node) === uniqueId ? node : findClientByUniqueId(tree, uniqueId);
}

export function useWhisperHistory(now: number): Whisperer[] {
  useStoredText(KEY);
  return whisperHistory(now);
}
