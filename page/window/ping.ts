import { useWindowConnection } from './connection';
import { usePolling } from './use-polling';

const PING_PAUSE_MS = 5000;

/**
 * How many milliseconds a client of the window's connection is away, kept fresh by one poller however many views ask.
 * Null while unknown, also when the answer is late: a dead connection is known as such only after half a minute, and
 * until then no good figure may stand anywhere.
 */
export function usePing(clientId: number | undefined): number | null {
  const { connected, visit, call } = useWindowConnection();
  const key = connected && clientId ? `client ${visit} ${clientId}` : null;
  const ask = () => call('connection:get-client-connection-info', { clientId: clientId! });
  const { data, error, isLate } = usePolling(key, ask, PING_PAUSE_MS);
  return data && !error && !isLate && data.pingMs >= 0 ? data.pingMs : null;
}
