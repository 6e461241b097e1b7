import { useCallback, useSyncExternalStore } from 'react';
import { useConnectedId } from '.';
import { orvaneInvoke } from '../bridge';
import type { ClientConnectionInfo } from '../contract';

const PAUSE_MS = 5000;

interface Poller {
  listeners: Set<() => void>;
  info: ClientConnectionInfo | null;
  timer?: number;
}

const pollers = new Map<string, Poller>();

/** The pause begins with the answer, so that a slow server never has two questions to answer. */
async function poll(poller: Poller, key: string, connectionId: string, clientId: number): Promise<void> {
  poller.timer = undefined;
  poller.info = await orvaneInvoke('connection:get-client-connection-info', { clientId, connectionId }).catch(
    () => null,
  );
  for (const listener of poller.listeners) listener();
  if (poller.listeners.size === 0) return void pollers.delete(key);
  poller.timer = window.setTimeout(() => void poll(poller, key, connectionId, clientId), PAUSE_MS);
}

function follow(key: string, connectionId: string, clientId: number, listener: () => void): () => void {
  const known = pollers.get(key);
  const poller = known ?? { listeners: new Set(), info: null };
  poller.listeners.add(listener);
  pollers.set(key, poller);
  if (!known) void poll(poller, key, connectionId, clientId);
  return () => {
    poller.listeners.delete(listener);
    if (poller.listeners.size > 0 || poller.timer === undefined) return;
    clearTimeout(poller.timer);
    pollers.delete(key);
  };
}

/** The figures of a client of the active connection, kept fresh by one poller however many views ask. */
export function useClientConnectionInfo(clientId: number | undefined): ClientConnectionInfo | null {
  const connectionId = useConnectedId();
  const key = `${connectionId}/${clientId}`;
  const subscribe = useCallback(
    (listener: () => void) => (connectionId && clientId ? follow(key, connectionId, clientId, listener) : () => {}),
    [key, connectionId, clientId],
  );
  return useSyncExternalStore(subscribe, () => pollers.get(key)?.info ?? null);
}

/** Whole milliseconds; null while unknown. */
export function usePing(clientId: number | undefined): number | null {
  const ping = useClientConnectionInfo(clientId)?.pingMs ?? -1;
  return ping >= 0 ? Math.round(ping) : null;
}
