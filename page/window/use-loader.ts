import { type DependencyList, useCallback, useEffect, useRef, useState } from 'react';
import { errorText, isRefusal } from '../bridge/errors';
import { type ConnectionCall, useWindowConnection, type WindowConnection } from './connection';
import { useOpening } from './route';

export interface Loaded<T> {
  data: T | undefined;
  error: string;
  loading: boolean;
  /** Keeps the data until the answer is there. */
  reload(): Promise<void>;
}

export interface Options {
  /** Without it, what was loaded before stays beside the error. */
  emptiesOnFailure?: boolean;
  /** False puts the question off; what is held stays. */
  when?: boolean;
  /** Asks again that long after each answer, until the server refuses one. Only what it brings shows. */
  everyMs?: number;
}

interface Held<T> {
  data?: T;
  error: string;
  loading: boolean;
  isRefused?: boolean;
}

/** Loads at the start and again when `inputs` change, which drops what was held. Late answers are dropped too. */
export function useLoader<T>(
  load: () => Promise<T>,
  inputs: DependencyList = [],
  { emptiesOnFailure = false, when = true, everyMs }: Options = {},
): Loaded<T> {
  const question = useRef<{ inputs: DependencyList }>({ inputs });
  if (inputs.some((input, at) => !Object.is(input, question.current.inputs[at]))) question.current = { inputs };
  const asked = question.current;
  const [held, setHeld] = useState<Held<T> & { of: object }>();
  const newest = useRef(0);
  const current = useRef({ load, when });
  current.current = { load, when };

  const ask = useCallback(
    async (isSeen: boolean) => {
      const { load, when } = current.current;
      const of = question.current;
      if (!when) return;
      const mine = ++newest.current;
      const hold = (change: Held<T>) =>
        mine === newest.current && setHeld((old) => ({ ...(old?.of === of && { data: old.data }), ...change, of }));
      if (isSeen) hold({ error: '', loading: true });
      try {
        hold({ data: await load(), error: '', loading: false });
      } catch (error) {
        const failure = { error: errorText(error), isRefused: isRefusal(error), loading: false };
        hold({ ...(emptiesOnFailure && { data: undefined }), ...failure });
      }
    },
    [emptiesOnFailure],
  );
  const reload = useCallback(() => ask(true), [ask]);

  useEffect(() => {
    if (everyMs === undefined || !held || held.loading || held.isRefused) return;
    const timer = setTimeout(() => void ask(false), everyMs);
    return () => clearTimeout(timer);
  }, [everyMs, held, ask]);

  useEffect(() => {
    void reload();
    return () => void ++newest.current;
  }, [asked, when, reload]);

  const { data, error, loading } = held?.of === asked ? held : { data: undefined, error: '', loading: when };
  return { data, error, loading, reload };
}

/**
 * The same for what the window's server knows: it loads again when the window shows another server, when a lost
 * connection is back, and when the open window is opened again. Send what is done with the data through
 * `connection.call`.
 */
export function useConnectionLoader<T>(
  load: (call: ConnectionCall) => Promise<T>,
  inputs: DependencyList = [],
  options: Options = {},
): Loaded<T> & { connection: WindowConnection } {
  const connection = useWindowConnection();
  const loaded = useLoader(() => load(connection.call), [connection.visit, ...inputs], {
    ...options,
    when: connection.connected && options.when !== false,
  });
  const { reload } = loaded;
  const opening = useOpening();
  const shown = useRef(opening);
  useEffect(() => {
    if (shown.current !== opening) void reload();
    shown.current = opening;
  }, [opening, reload]);
  return { ...loaded, connection };
}
