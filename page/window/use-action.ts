import { useCallback, useContext, useLayoutEffect, useRef, useState } from 'react';
import { holdWindowOpen } from '../bridge';
import { errorText, isImportCancelledError } from '../bridge/errors';
import { PageDocument } from '../ui/page-document';

/**
 * For what a button does: `run` keeps `busy` up meanwhile and turns a failure into `error`. One action at a time: what
 * is asked while another is under way, by a double click or Enter, is not done. Answers whether it was done: an action
 * that the user has given up, at a question or a prompt, answers false. A file dialog that they have closed is no error.
 * With `holdsWindow` the window can't be closed meanwhile; so close it after `run`, not within.
 * A control that loses the focus because `busy` disables it gets it back.
 */
export function useAction(firstError = '', { holdsWindow = false } = {}) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState(firstError);
  const working = useRef(false);
  const page = useContext(PageDocument);
  const focused = useRef<HTMLElement | null>(null);
  // Before anybody sees the outcome: who types on at once must not lose a letter.
  useLayoutEffect(() => {
    if (!busy && page.activeElement === page.body) focused.current?.focus({ preventScroll: true });
  }, [busy, page]);
  const run = useCallback(
    async (action: () => Promise<unknown>, failureText = ''): Promise<boolean> => {
      if (working.current) return false;
      working.current = true;
      focused.current = page.activeElement as HTMLElement | null;
      const letGo = holdsWindow ? holdWindowOpen() : () => {};
      setBusy(true);
      setError('');
      try {
        return (await action()) !== false;
      } catch (failure) {
        if (!isImportCancelledError(failure)) setError(errorText(failure) || failureText);
        return false;
      } finally {
        letGo();
        working.current = false;
        setBusy(false);
      }
    },
    [holdsWindow, page],
  );
  return { busy, error, setError, run };
}
