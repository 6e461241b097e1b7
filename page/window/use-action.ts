import { useCallback, useState } from 'react';
import { errorText } from '../bridge/errors';

/** For what a button does: `run` keeps `busy` up meanwhile and turns a failure into `error`. */
export function useAction(firstError = '') {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState(firstError);
  const run = useCallback(async (action: () => Promise<unknown>) => {
    setBusy(true);
    setError('');
    try {
      await action();
    } catch (failure) {
      setError(errorText(failure));
    } finally {
      setBusy(false);
    }
  }, []);
  return { busy, error, setError, run };
}
