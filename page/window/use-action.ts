import { useCallback, useRef, useState } from 'react';
import { errorText } from '../bridge/errors';

/**
 * For what a button does: `run` keeps `busy` up meanwhile and turns a failure into `error`. One action at a time: what
 * is asked while another is under way, by a double click or Enter, is not done. Answers whether it went well.
 */
export function useAction(firstError = '') {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState(firstError);
  const working = useRef(false);
  const run = useCallback(async (action: () => Promise<unknown>, failureText = ''): Promise<boolean> => {
    if (working.current) return false;
    working.current = true;
    setBusy(true);
    setError('');
    try {
      await action();
      return true;
    } catch (failure) {
      setError(errorText(failure) || failureText);
      return false;
    } finally {
      working.current = false;
      setBusy(false);
    }
  }, []);
  return { busy, error, setError, run };
}
