// How slices reach the store that index.ts makes of them.
import type { StoreApi } from 'zustand';
import { orvaneAsk, type Question } from '../bridge';
import type { Answer, CommandChannel, ConnectionTabInfo, EventChannel, Visit } from '../contract';
import { t } from '../i18n';
import type { MainStore } from '.';

export let get: () => MainStore;
export let set: (change: Partial<MainStore>) => void;
export let subscribe: StoreApi<MainStore>['subscribe'];

export function bindStore(store: StoreApi<MainStore>): void {
  ({ getState: get, setState: set, subscribe } = store);
}

export const isConnected = () => get().connectionState === 'connected';

/** Whether a server has been entered, or is about to be. */
export const isUp = ({ state }: ConnectionTabInfo) => state !== 'disconnected' && state !== 'error';
export const isAnywhere = ({ connections }: Pick<MainStore, 'connections'>) => connections.some(isUp);

/** Also true for an event that names no connection, and while there is no active one. */
export function isOfActiveConnection(event: unknown): boolean {
  const named = (event as { connectionId?: string } | null)?.connectionId;
  return !named || (get().activeConnectionId ?? named) === named;
}

export const tabOf = (connectionId: string | null | undefined) =>
  get().connections.find(({ id }) => id === connectionId);

export const visitOf = (connectionId: string | null | undefined): Visit => ({
  connectionId: connectionId ?? undefined,
  visit: tabOf(connectionId)?.visit,
});

/** With the server's name where there are several. */
export const titleOn = (tab: ConnectionTabInfo | undefined, title: string): string =>
  tab && get().connections.length > 1 ? t('window.titleOn', { title, server: tab.label }) : title;

/** The same for what is about the server that is shown. */
export const titleHere = (title: string): string => titleOn(tabOf(get().activeConnectionId), title);

/** The server that is shown now, for all that is sent to it later: the program refuses what comes after the visit. */
export const here = (): Visit => visitOf(get().activeConnectionId);

/** To be asked after a wait: is the server that was shown before it still the one that is shown? */
export function sameConnection(): () => boolean {
  const at = here();
  return () => isShown(at);
}

export const isSameVisit = (a: Visit, b: Visit): boolean => a.connectionId === b.connectionId && a.visit === b.visit;
export const isShown = (at: Visit): boolean => isSameVisit(at, here());

/** Asks about the server that is shown. A failure leaves all as it is, and so does an answer older than the last news. */
export async function refresh<News extends EventChannel, Asked extends CommandChannel>(
  channel: News,
  question: Question<Asked>,
  take: (answer: NonNullable<Answer<Asked>>) => void,
): Promise<void> {
  const answer = await orvaneAsk(channel, question, isOfActiveConnection).catch(() => null);
  if (answer != null) take(answer);
}
