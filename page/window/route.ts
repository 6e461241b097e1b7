import { useSyncExternalStore } from 'react';

/** The hash up to "?"; "" in the main window. */
export function routeOf(hash = location.hash): string {
  return hash.replace(/^#/, '').split('?')[0];
}

export function queryOf(hash = location.hash): URLSearchParams {
  return new URLSearchParams(/\?(.*)/s.exec(hash)?.[1]);
}

function onHashChanged(listener: () => void): () => void {
  window.addEventListener('hashchange', listener);
  return () => window.removeEventListener('hashchange', listener);
}

/** The window manager points an open window at something else by changing its hash. */
export function useHash(): string {
  return useSyncExternalStore(onHashChanged, () => location.hash);
}
