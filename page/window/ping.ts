import type { ClientConnectionInfo } from '../contract';
import { useWindowConnection } from './connection';
import { type Polled, usePolling } from './use-polling';

const PING_PAUSE_MS = 5000;

/** The figures of a client of the window's connection, kept fresh by one poller however many views ask. */
export function useClientConnectionInfo(
  clientId: number | undefined,
  pauseMs = PING_PAUSE_MS,
): Polled<ClientConnectionInfo | null> {
  const { connected, visit, call } = useWindowConnection();
  const key = connected && clientId ? `client ${visit} ${clientId} ${pauseMs}` : null;
  return usePolling(key, () => call('connection:get-client-connection-info', { clientId: clientId! }), pauseMs);
}

/** Whole milliseconds; null while unknown. */
export function usePing(clientId: number | undefined): number | null {
  const { data, error } = useClientConnectionInfo(clientId);
  const ping = error ? -1 : (data?.pingMs ?? -1);
  return ping >= 0 ? Math.round(ping) : null;
}
