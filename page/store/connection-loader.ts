import { type DependencyList, useCallback, useEffect, useRef, useState } from 'react';
import { useConnectedId } from '.';
import { errorText } from '../bridge/errors';

export interface Loaded<T> {
  /** Whose data this is: send it with every action on that data. Null while not connected. */
  connectionId: string | null;
  data: T | undefined;
  error: string;
  loading: boolean;
  /** Keeps the data until the answer is there. */
  reload(): Promise<void>;
}

/**
 * Loads from the pinned connection, else the active one, and again when that or `inputs` change. Late answers are
 * dropped, and one connection's data is never handed out beside another's id.
 */
export function useConnectionLoader<T>(
  load: (connectionId: string) => Promise<T>,
  inputs: DependencyList = [],
  pinnedId?: string | null,
): Loaded<T> {
  const activeId = useConnectedId();
  const connectionId = pinnedId?.trim() || activeId;
  const [held, setHeld] = useState<{ of: string | null; data?: T; error: string; loading: boolean }>();
  const newest = useRef(0);

  const ask = useCallback(async () => {
    const mine = ++newest.current;
    if (!connectionId) return setHeld(undefined);
    const hold = (change: { data?: T; error: string; loading: boolean }) =>
      mine === newest.current &&
      setHeld((old) => ({ ...(old?.of === connectionId && old), of: connectionId, ...change }));
    hold({ error: '', loading: true });
    try {
      hold({ data: await load(connectionId), error: '', loading: false });
    } catch (error) {
      hold({ error: errorText(error), loading: false });
    }
  }, [connectionId, ...inputs]);

  // An action that ends after the connection changed reloads the new one, not its own.
  const currentAsk = useRef(ask);
  useEffect(() => {
    currentAsk.current = ask;
    void ask();
    return () => void ++newest.current;
  }, [ask]);
  const reload = useCallback(() => currentAsk.current(), []);

  const { data, error, loading } =
    held?.of === connectionId ? held : { data: undefined, error: '', loading: connectionId !== null };
  return { connectionId, data, error, loading, reload };
}
