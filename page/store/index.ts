// The main store: the active connection as this window sees it, and what the user does with it.
// Every window has its own; `bootstrap` fills it and keeps it up to date. One file for each slice.
import { useEffect, useState } from 'react';
import { create } from 'zustand';
import { useShownWhen } from '../window/standing';
import { bindStore } from './access';
import { bookmarksSlice } from './bookmarks';
import { botSlice } from './bot';
import { chatSlice } from './chat';
import { clientAudioSlice } from './client-audio';
import { connectionSlice } from './connection';
import { dialogsSlice } from './dialogs';
import { eventLogSlice } from './event-log';
import { forumSlice } from './forum';
import { moderationSlice } from './moderation';
import { offlineMessagesSlice } from './offline-messages';
import { recordingSlice } from './recording';
import { selectionSlice } from './selection';
import { startSlice } from './start';
import { DARK, type TalkLamp, treeSlice } from './tree';
import { voiceSlice } from './voice';

export type MainStore = typeof bookmarksSlice &
  typeof botSlice &
  typeof chatSlice &
  typeof clientAudioSlice &
  typeof connectionSlice &
  typeof dialogsSlice &
  typeof offlineMessagesSlice &
  typeof eventLogSlice &
  typeof forumSlice &
  typeof moderationSlice &
  typeof recordingSlice &
  typeof selectionSlice &
  typeof startSlice &
  typeof treeSlice &
  typeof voiceSlice;

export const useMainStore = create<MainStore>(() => ({
  ...bookmarksSlice,
  ...botSlice,
  ...chatSlice,
  ...clientAudioSlice,
  ...connectionSlice,
  ...dialogsSlice,
  ...offlineMessagesSlice,
  ...eventLogSlice,
  ...forumSlice,
  ...moderationSlice,
  ...recordingSlice,
  ...selectionSlice,
  ...startSlice,
  ...treeSlice,
  ...voiceSlice,
}));
bindStore(useMainStore);

/** For actions and for code outside views: `mainStore().selectNode(…)`. */
export const mainStore = useMainStore.getState;

/** Who talks is not in the tree's nodes, so that a lamp draws only the row that calls this. */
export const useTalkLamp = (nodeId: string): TalkLamp => useMainStore((state) => state.talkLamps[nodeId] ?? DARK);

/** Fills the store of a window that shows something of it; false until then. A pinned window has no use for it. */
export function useStartedStore({ followsTree = false } = {}): boolean {
  const [started, setStarted] = useState(false);
  useEffect(() => {
    void mainStore()
      .bootstrap({ followsTree })
      .finally(() => setStarted(true));
  }, [followsTree]);
  useShownWhen(started);
  return started;
}

/** The active connection's id while it is connected. */
export const useConnectedId = () =>
  useMainStore((state) => (state.connectionState === 'connected' ? state.activeConnectionId : null));

export { promptForConnection } from './moderation';
export { followEventLog } from './start';
export type { TalkLamp };
