// Local storage, shared by all windows. Nothing here throws, and followers hear of a write in any window.
import { useCallback, useSyncExternalStore } from 'react';

export const TREE_CACHE_KEY = 'orvane.treeCache.v1';
/** What is begun and not sent, each under a key of its own. */
export const DRAFTS = 'orvane.draft.';
export const WRITTEN = 'orvane-setting-changed';
export const REFUSED = 'orvane-setting-refused';

export function readText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function readFlag(key: string, fallback: boolean): boolean {
  const stored = readText(key);
  return stored === null ? fallback : stored === 'true' || stored === '1';
}

export function readNumber(key: string, fallback: number): number {
  const value = Number(readText(key)?.trim() || NaN);
  return Number.isFinite(value) ? value : fallback;
}

/** Undefined for a missing key or damaged text. */
export function readJson(key: string): unknown {
  try {
    return JSON.parse(readText(key) ?? '');
  } catch {
    return undefined;
  }
}

export function asRecord(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
}

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const asText = (value: unknown): string => (typeof value === 'string' ? value : '');

function tryToStore(key: string, value: string | null): boolean {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
    return true;
  } catch {
    return false;
  }
}

/** Null removes the key. `event` names a window event of the setting's own, for those who listen by name. */
export function writeSetting(key: string, value: string | number | boolean | null, event?: string): void {
  const text = value === null ? null : String(value);
  // The tree cache may fill most of the storage, and is worth less than anything the user made.
  const stored = tryToStore(key, text) || (tryToStore(TREE_CACHE_KEY, null) && tryToStore(key, text));
  if (!stored && key !== TREE_CACHE_KEY) window.dispatchEvent(new CustomEvent(REFUSED));
  window.dispatchEvent(new CustomEvent(WRITTEN, { detail: key }));
  if (event) window.dispatchEvent(new CustomEvent(event));
}

export function writeJson(key: string, value: unknown, event?: string): void {
  writeSetting(key, JSON.stringify(value), event);
}

/** Calls back when this or another window writes one of the keys, until the result is called. */
export function followSetting(keys: string | readonly string[], changed: () => void): () => void {
  const watched = [keys].flat();
  const here = (event: Event) => watched.includes((event as CustomEvent<string>).detail) && changed();
  const elsewhere = ({ key }: StorageEvent) => (key === null || watched.includes(key)) && changed();
  window.addEventListener(WRITTEN, here);
  window.addEventListener('storage', elsewhere);
  return () => {
    window.removeEventListener(WRITTEN, here);
    window.removeEventListener('storage', elsewhere);
  };
}

/** `read` has to give the same value until another one is stored, as `cachedJson` does. */
export function useStored<T>(key: string, read: () => T): T {
  const follow = useCallback((changed: () => void) => followSetting(key, changed), [key]);
  return useSyncExternalStore(follow, read);
}

export const useStoredText = (key: string) => useStored(key, () => readText(key));
export const useStoredFlag = (key: string, fallback: boolean) => useStored(key, () => readFlag(key, fallback));
export const useStoredNumber = (key: string, fallback: number) => useStored(key, () => readNumber(key, fallback));

/** A reader of a JSON setting that builds its value anew only when the stored text changed. */
export function cachedJson<T>(key: string, build: (stored: unknown) => T): () => T {
  let last: { text: string | null; value: T } | undefined;
  return () => {
    const text = readText(key);
    if (!last || last.text !== text) last = { text, value: build(readJson(key)) };
    return last.value;
  };
}
