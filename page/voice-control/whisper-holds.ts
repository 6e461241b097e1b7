// A whisper list with a hotkey is a hold: while its key is down, the voice goes to the list's targets.
import { orvaneInvoke } from '../bridge';
import type { WhisperHold } from '../contract';
import { serverKeyOf } from '../lib/address';
import { normalizeBinding } from '../lib/keys';
import {
  followWhisperLists,
  loadWhisperLists,
  migrateWhisperLists,
  resolveWhisperList,
  type WhisperList,
  whisperListTargets,
} from '../services/whisper/lists';
import { mainStore, useMainStore } from '../store';

export const listsWithHotkey = () => loadWhisperLists().filter(({ hotkey }) => normalizeBinding(hotkey));

/** With the ids that its targets have on the active server right now. */
export function holdOf(list: WhisperList): WhisperHold {
  const { connectionState, serverInfo, tree } = mainStore();
  const serverKey = connectionState === 'connected' ? serverKeyOf(serverInfo) : '';
  const { uids, channelIds } = whisperListTargets(list, serverKey);
  return {
    id: list.id,
    binding: normalizeBinding(list.hotkey),
    ...resolveWhisperList(list, serverKey, tree),
    targetUids: uids,
    targetChannelIds: channelIds,
    targetCount: list.targets.length,
    label: list.name,
    serverKey,
  };
}

/** Tells when a list may have other ids on the server. */
export const followWhoIsThere = (changed: () => void) =>
  useMainStore.subscribe((now, before) => {
    if ((['tree', 'serverInfo', 'connectionState'] as const).some((field) => now[field] !== before[field])) changed();
  });

export function startWhisperHolds(): (() => void)[] {
  let sent: string | undefined;
  const configure = () => {
    const holds = listsWithHotkey().map(holdOf);
    const signature = JSON.stringify(holds);
    if (signature === sent) return;
    sent = signature;
    orvaneInvoke('voice:configure-whisper-holds', { holds }).catch((error) => {
      sent = undefined;
      console.warn('[whisper] configure holds failed', error);
    });
  };
  migrateWhisperLists();
  configure();
  return [followWhisperLists(configure), followWhoIsThere(configure)];
}
