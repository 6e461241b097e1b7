// The voice engine knows who is on each whisper list that has a key, and looks for them when it goes down.
import { orvaneInvoke } from '../bridge';
import { serverKeyOf } from '../lib/address';
import { normalizeBinding } from '../lib/keys';
import {
  followWhisperLists,
  loadWhisperLists,
  migrateWhisperLists,
  type WhisperList,
  whisperListTargets,
} from '../services/whisper/lists';
import { mainStore, useMainStore } from '../store';
import { whenChanged } from './when-changed';

export const listsWithHotkey = () => loadWhisperLists().filter(({ hotkey }) => normalizeBinding(hotkey));

function holdOf(list: WhisperList) {
  const serverKey = serverKeyOf(mainStore().serverInfo);
  const { uids, channelIds } = whisperListTargets(list, serverKey);
  return {
    id: list.id,
    binding: normalizeBinding(list.hotkey),
    targetUids: uids,
    targetChannelIds: channelIds,
    targetCount: list.targets.length,
    label: list.name,
    serverKey,
  };
}

export function startWhisperHolds(): (() => void)[] {
  const send = whenChanged((holds: ReturnType<typeof holdOf>[]) =>
    orvaneInvoke('voice:configure-whisper-holds', { holds }),
  );
  const configure = () => send(listsWithHotkey().map(holdOf));
  migrateWhisperLists();
  configure();
  return [
    followWhisperLists(configure),
    useMainStore.subscribe((now, before) => now.serverInfo !== before.serverInfo && configure()),
  ];
}
