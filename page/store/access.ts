// How slices reach the store that index.ts makes of them.
import type { StoreApi } from 'zustand';
import type { Visit } from '../contract';
import type { MainStore } from '.';

export let get: () => MainStore;
export let set: (change: Partial<MainStore>) => void;
export let subscribe: StoreApi<MainStore>['subscribe'];

export function bindStore(store: StoreApi<MainStore>): void {
  ({ getState: get, setState: set, subscribe } = store);
}

export const isConnected = () => get().connectionState === 'connected';

/** Whether some server has been entered, or is about to be. */
export const isAnywhere = ({ connections }: Pick<MainStore, 'connections'>) =>
  connections.some(({ state }) => state !== 'disconnected' && state !== 'error');

/** Also true for an event that names no connection, and while there is no active one. */
export function isOfActiveConnection(event: unknown): boolean {
  const named = (event as { connectionId?: string } | null)?.connectionId;
  return !named || (get().activeConnectionId ?? named) === named;
}

export function visitOf(connectionId: string | null | undefined): Visit {
  const visit = get().connections.find(({ id }) => id === connectionId)?.visit;
  return { connectionId: connectionId ?? undefined, visit };
}

/** The server that is shown now, for all that is sent to it later: the program refuses what comes after the visit. */
export const here = (): Visit => visitOf(get().activeConnectionId);

/** To be asked after a wait: is the server that was shown before it still the one that is shown? */
export function sameConnection(): () => boolean {
  const at = here();
  return () => isShown(at);
}

export const isSameVisit = (a: Visit, b: Visit): boolean => a.connectionId === b.connectionId && a.visit === b.visit;
export const isShown = (at: Visit): boolean => isSameVisit(at, here());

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
