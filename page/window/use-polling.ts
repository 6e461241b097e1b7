import { useCallback, useRef, useSyncExternalStore } from 'react';
import { errorText, isMissingPermissionError } from '../bridge/errors';

export interface Polled<T> {
  /** The last answer; a failure leaves it. */
  data: T | undefined;
  /** Of the last question. */
  error: string;
  /** The answer to the next one has been awaited for long. */
  isLate?: boolean;
}

interface Poller extends Polled<unknown> {
  listeners: Set<() => void>;
  shown: Polled<unknown>;
  timer?: number;
}

const LATE_MS = 5000;
const NOTHING: Polled<never> = { data: undefined, error: '' };
const pollers = new Map<string, Poller>();

/** The pause begins with the answer, so that a slow server never has two questions to answer. */
async function poll(poller: Poller, key: string, ask: () => Promise<unknown>, pauseMs: number): Promise<void> {
  poller.timer = undefined;
  const { data } = poller.shown;
  const show = (shown: Polled<unknown>) => {
    poller.shown = shown;
    for (const listener of poller.listeners) listener();
  };
  const lateness = setTimeout(() => show({ ...poller.shown, isLate: true }), LATE_MS);
  let isRefused = false;
  const next = await ask().then(
    (answer) => ({ data: answer, error: '' }),
    (failure) => {
      isRefused = isMissingPermissionError(failure);
      return { data, error: errorText(failure) || String(failure) };
    },
  );
  clearTimeout(lateness);
  if (next.data !== data || next.error !== poller.shown.error || poller.shown.isLate) show(next);
  if (poller.listeners.size === 0) return void pollers.delete(key);
  // Who may not know it now won't a moment later either.
  poller.timer = isRefused ? 0 : window.setTimeout(() => void poll(poller, key, ask, pauseMs), pauseMs);
}

function follow(key: string, ask: () => Promise<unknown>, pauseMs: number, listener: () => void): () => void {
  const known = pollers.get(key);
  const poller: Poller = known ?? { ...NOTHING, listeners: new Set(), shown: NOTHING };
  poller.listeners.add(listener);
  pollers.set(key, poller);
  if (!known) void poll(poller, key, ask, pauseMs);
  return () => {
    poller.listeners.delete(listener);
    if (poller.listeners.size > 0 || poller.timer === undefined) return;
    clearTimeout(poller.timer);
    pollers.delete(key);
  };
}

/** Asks again and again while a view shows it. All that poll under one key share the question; null asks nothing. */
export function usePolling<T>(key: string | null, ask: () => Promise<T>, pauseMs: number): Polled<T> {
  const newest = useRef(ask);
  newest.current = ask;
  const subscribe = useCallback(
    (listener: () => void) => (key === null ? () => {} : follow(key, () => newest.current(), pauseMs, listener)),
    [key, pauseMs],
  );
  return useSyncExternalStore(subscribe, () => (key && pollers.get(key)?.shown) || NOTHING) as Polled<T>;
}
