import { useSyncExternalStore } from 'react';
import { asRecord, cachedJson, followSetting, readText, writeJson } from './settings';

type Switches = Record<string, boolean>;

interface Description<T extends Switches> {
  key: string;
  event: string;
  defaults: T;
  ask(): Promise<unknown>;
  tell(value: T): Promise<unknown>;
  /** Listens to the back end until the result is called. */
  follow(take: (patch: unknown) => void): () => void;
  /**
   * Called with every answer. `local` is given when the back end knows only its defaults while this page has a value
   * stored; whatever is returned then wins.
   */
  keepLocal(local: T | undefined, answer: T): T | undefined;
}

/** Switches that the page stores and the back end keeps too, for its tray and its windows. */
export function syncedPreference<T extends Switches>(about: Description<T>) {
  const over = (base: T, patch: unknown): T => {
    const known = Object.entries(asRecord(patch)).filter(([name, on]) => name in base && typeof on === 'boolean');
    return { ...base, ...Object.fromEntries(known) };
  };
  const read = cachedJson(about.key, (stored) => over(about.defaults, stored));
  let changes = 0;
  let users = 0;
  let stopFollowing = () => {};

  function take(patch: unknown): void {
    changes++;
    writeJson(about.key, over(read(), patch), about.event);
  }

  // What the back end tells while it is being told may be older than what was chosen here: that stands until the end.
  let telling = 0;
  let chosen: object = {};
  let heard: object = {};
  function hear(patch: unknown): void {
    if (telling > 0) heard = { ...heard, ...asRecord(patch) };
    take({ ...asRecord(patch), ...chosen });
  }

  async function update(patch: Partial<T>): Promise<void> {
    take(patch);
    chosen = { ...chosen, ...patch };
    telling++;
    await about.tell(read()).catch(() => {});
    if (--telling > 0) return;
    chosen = {};
    take(heard);
    heard = {};
  }

  async function load(): Promise<void> {
    const before = changes;
    const answer = over(about.defaults, await about.ask());
    const fresh = Object.keys(answer).every((name) => answer[name] === about.defaults[name]);
    const kept = about.keepLocal(fresh && readText(about.key) !== null ? read() : undefined, answer);
    if (changes !== before) return;
    if (kept) await update(kept);
    else take(answer);
  }

  function subscribe(changed: () => void): () => void {
    if (users++ === 0) {
      stopFollowing = about.follow(hear);
      load().catch(() => {});
    }
    const stop = followSetting(about.key, changed);
    return () => {
      stop();
      if (--users === 0) stopFollowing();
    };
  }

  return { read, update, use: () => [useSyncExternalStore(subscribe, read), update] as const };
}
