// Named sets of clients and channels. A target belongs to one server, and finds its ids anew on every connection.
import { normalizeBinding } from '../../lib/keys';
import { newId } from '../../lib/numbers';
import { asList, asRecord, asText, cachedJson, followSetting, readJson, writeJson } from '../../lib/settings';
import { positiveInteger } from '../tree/nodes';

/** Written by another window to have the lists shown. */
export const LISTS_ASKED_KEY = 'orvane.requestOpenWhisperLists';
const KEY = 'orvane.whisperLists';

export interface WhisperListTarget {
  id: string;
  kind: 'client' | 'channel';
  label: string;
  uid?: string;
  channelId?: number;
  serverKey?: string;
  includeSubchannels?: true;
  /** Stored by an earlier version, without enough to find it again. */
  needsReadd?: true;
}

export interface WhisperList {
  id: string;
  name: string;
  hotkey: string;
  replyHotkey: string;
  targetMode: 'clients-channels' | 'groups';
  targets: WhisperListTarget[];
  synced: false;
}

function kindOf({ kind, id, channelId }: Record<string, unknown>): WhisperListTarget['kind'] {
  const named = asText(kind).toLowerCase();
  if (named === 'client' || named === 'channel') return named;
  if (/^[ub]-/.test(asText(id))) return 'client';
  return /^ch?-/.test(asText(id)) || channelId != null ? 'channel' : 'client';
}

function normalizeTarget(value: unknown): WhisperListTarget {
  const stored = asRecord(value);
  const target = { id: asText(stored.id), kind: kindOf(stored), label: asText(stored.label) };
  const serverKey = asText(stored.serverKey).trim();
  const uid = asText(stored.uid).trim();
  const channelId = positiveInteger(stored.channelId);
  if (serverKey && target.kind === 'client' && uid) return { ...target, uid, serverKey };
  if (!serverKey || target.kind === 'client' || !channelId) return { ...target, needsReadd: true };
  return { ...target, channelId, serverKey, ...(stored.includeSubchannels === true && { includeSubchannels: true }) };
}

function normalizeList(value: unknown): WhisperList {
  const stored = asRecord(value);
  return {
    id: asText(stored.id) || newId('wl'),
    name: typeof stored.name === 'string' ? stored.name : 'Neue Whisperliste',
    hotkey: asText(stored.hotkey),
    replyHotkey: asText(stored.replyHotkey),
    targetMode: stored.targetMode === 'groups' ? 'groups' : 'clients-channels',
    targets: asList(stored.targets).map(normalizeTarget),
    synced: false,
  };
}

export const newWhisperList = (name?: string) => normalizeList({ name });
/** The same list while nothing changes. */
export const loadWhisperLists = cachedJson(KEY, (stored) => asList(stored).map(normalizeList));
export const saveWhisperLists = (lists: WhisperList[]) =>
  writeJson(KEY, lists.map(normalizeList), 'orvane-whisper-lists-changed');
export const followWhisperLists = (changed: () => void) => followSetting(KEY, changed);

export const whisperListWith = (binding: string) =>
  loadWhisperLists().find(({ hotkey }) => binding && normalizeBinding(hotkey) === binding);

export function migrateWhisperLists(): boolean {
  const stored = asList(readJson(KEY)).flatMap((list) => asList(asRecord(list).targets));
  const outdated = JSON.stringify(stored) !== JSON.stringify(stored.map(normalizeTarget));
  if (outdated) saveWhisperLists(loadWhisperLists());
  return outdated;
}

export function whisperListTargets(list: WhisperList, serverKey: string): { uids: string[]; channelIds: number[] } {
  // The people and channels that it had before aren't meant any more, and groups can't be whispered to yet.
  const targets = list.targetMode === 'groups' ? [] : list.targets;
  const here = targets.filter((target) => !target.needsReadd && serverKey && target.serverKey === serverKey);
  return {
    uids: [...new Set(here.flatMap(({ uid }) => uid ?? []))],
    channelIds: [...new Set(here.flatMap(({ channelId }) => channelId ?? []))],
  };
}
