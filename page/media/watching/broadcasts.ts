// Who broadcasts in the channels of the active connection. Small, since it is followed before anybody watches.
import { create } from 'zustand';
import { orvaneFollow } from '../../bridge';
import type { ChannelVideoBroadcast } from '../../contract';
import { clientIdOf, findClient, ownNode, uniqueIdOf } from '../../services/tree/nodes';
import { mainStore, useMainStore } from '../../store';
import { here, isOfActiveConnection } from '../../store/access';

/** One person's broadcasts. */
export interface Broadcaster {
  clientId: number;
  nickname: string;
  screen?: ChannelVideoBroadcast;
  camera?: ChannelVideoBroadcast;
}

export const useBroadcasts = create<{ list: ChannelVideoBroadcast[] }>(() => ({ list: [] }));

export const keyOf = ({ clientId, type, broadcastId }: ChannelVideoBroadcast) => `${clientId}:${type}:${broadcastId}`;

export function ownClientId(): number {
  const own = ownNode(mainStore().tree);
  return (own && clientIdOf(own)) ?? 0;
}

/** Stays theirs when the client's number passes to somebody else. */
export const personKey = (clientId: number) => uniqueIdOf(findClient(mainStore().tree, clientId)) ?? `${clientId}`;

/** Without the user's own. */
function broadcastersIn(list: readonly ChannelVideoBroadcast[], own: number): Broadcaster[] {
  const byClient = new Map<number, Broadcaster>();
  for (const broadcast of list) {
    const { clientId, nickname, type } = broadcast;
    if (clientId === own) continue;
    const known = byClient.get(clientId);
    byClient.set(clientId, {
      ...known,
      clientId,
      nickname: nickname || known?.nickname || '',
      [type === 1 ? 'screen' : 'camera']: broadcast,
    });
  }
  return [...byClient.values()];
}

export function useBroadcasters(): Broadcaster[] {
  const list = useBroadcasts((state) => state.list);
  const own = useMainStore(ownClientId);
  return broadcastersIn(list, own);
}

/** The back end tells of every change, so asking once for each connection is enough. */
export function followBroadcasts(connectionId: string | null): () => void {
  if (!connectionId) return () => {};
  const stop = orvaneFollow(
    'media:on-broadcasts',
    ['media:list-broadcasts', here()],
    (known) => useBroadcasts.setState({ list: Array.isArray(known) ? known : known.broadcasts }),
    undefined,
    isOfActiveConnection,
  );
  return () => {
    stop();
    useBroadcasts.setState({ list: [] });
  };
}
