import { useCallback, useEffect, useState } from 'react';

const MOMENT_MS = 1500;

/** True for a moment after each call of the second: for a button that says that it is done. */
export function useMoment(): [boolean, () => void] {
  const [calls, setCalls] = useState(0);
  useEffect(() => {
    const timer = calls > 0 ? setTimeout(() => setCalls(0), MOMENT_MS) : undefined;
    return () => clearTimeout(timer);
  }, [calls]);
  return [calls > 0, useCallback(() => setCalls((count) => count + 1), [])];
}
