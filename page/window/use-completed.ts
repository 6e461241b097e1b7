import { useEffect, useRef, useState } from 'react';

interface Row {
  incomplete?: boolean;
}

/**
 * The rows, with what the back end had no time for. That is asked for row by row, as servers refuse many questions at
 * once, and only while the window shows these rows. A refusal ends it; what is known stays.
 */
export function useCompleted<T extends Row>(rows: T[] | undefined, complete: (row: T) => Promise<T | null>): T[] {
  const [known, setKnown] = useState<ReadonlyMap<T, T>>(new Map());
  const newest = useRef(complete);
  newest.current = complete;
  useEffect(() => {
    let isShown = true;
    const ask = async () => {
      for (const row of rows?.filter((row) => row.incomplete) ?? []) {
        const whole = await newest.current(row);
        if (!isShown) return;
        if (whole) setKnown((old) => new Map(old).set(row, whole));
      }
    };
    ask().catch((error) => console.warn('[window] a list stays incomplete', error));
    return () => {
      isShown = false;
      setKnown(new Map());
    };
  }, [rows]);
  return rows?.map((row) => known.get(row) ?? row) ?? [];
}
