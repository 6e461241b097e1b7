import { useSyncExternalStore } from 'react';
import { create } from 'zustand';

/** The hash up to "?"; "" in the main window. */
export function routeOf(hash = location.hash): string {
  return hash.replace(/^#/, '').split('?')[0];
}

export function queryOf(hash = location.hash): URLSearchParams {
  return new URLSearchParams(/\?(.*)/s.exec(hash)?.[1]);
}

export interface Opening {
  /** Another one each time: the key of a view that begins anew with it. */
  number: number;
  hash: string;
  route: string;
  query: URLSearchParams;
}

/** The opening that its user has closed, while the window is still needed for what was begun there. */
export const useClosed = create(() => ({ opening: 0 }));

let count = 0;
const read = (): Opening => ({ number: ++count, hash: location.hash, route: routeOf(), query: queryOf() });
let opening = read();
window.addEventListener('hashchange', () => (opening = read()));

function onOpened(listener: () => void): () => void {
  window.addEventListener('hashchange', listener);
  return () => window.removeEventListener('hashchange', listener);
}

export function openingNow(): Opening {
  if (opening.hash !== location.hash) opening = read();
  return opening;
}

/**
 * What the window was opened on. An open window is opened again by its hash, and the program tells so also when that
 * is equal: the answer is another object each time, so an effect that depends on it runs again.
 */
export function useOpening(): Opening {
  return useSyncExternalStore(onOpened, openingNow);
}
