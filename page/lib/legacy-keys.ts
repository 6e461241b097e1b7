const LEGACY_PREFIX = 'dralven.';

function attempt(step: () => void): void {
  try {
    step();
  } catch {
    // A store that is full or locked must not keep the page from starting.
  }
}

function migrate(store: Storage): void {
  for (const key of Object.keys(store).filter((name) => name.startsWith(LEGACY_PREFIX))) {
    attempt(() => {
      const current = `orvane.${key.slice(LEGACY_PREFIX.length)}`;
      if (store.getItem(current) === null) store.setItem(current, store.getItem(key)!);
      store.removeItem(key);
    });
  }
}

export function migrateLegacyKeys(): void {
  attempt(() => migrate(localStorage));
  attempt(() => migrate(sessionStorage));
}
