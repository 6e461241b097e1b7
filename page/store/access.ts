// How slices reach the store that index.ts makes of them.
import type { StoreApi } from 'zustand';
import type { MainStore } from '.';

export let get: () => MainStore;
export let set: (change: Partial<MainStore>) => void;
export let subscribe: StoreApi<MainStore>['subscribe'];

export function bindStore(store: StoreApi<MainStore>): void {
  ({ getState: get, setState: set, subscribe } = store);
}

export const isConnected = () => get().connectionState === 'connected';

/** Also true for an event that names no connection, and while there is no active one. */
export function isOfActiveConnection(event: unknown): boolean {
  const named = (event as { connectionId?: string } | null)?.connectionId;
  return !named || (get().activeConnectionId ?? named) === named;
}

/** To be asked after a wait: is the connection that was active before it still the active one? */
export function sameConnection(): () => boolean {
  const id = get().activeConnectionId;
  return () => get().activeConnectionId === id;
}

/** How often an event has brought news, by topic. */
export const news = { connections: 0, state: 0, tree: 0, serverInfo: 0, voice: 0 };

/** Hands on the answer, unless an event brought news of the topic meanwhile. A failure leaves all as it is. */
export async function unlessOvertaken<T>(
  topic: keyof typeof news,
  asked: Promise<T>,
  take: (answer: T) => void,
): Promise<void> {
  const before = news[topic];
  const answer = await asked.catch(() => null);
  if (answer != null && news[topic] === before) take(answer);
}
