import { useCallback, useContext, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { holdWindowOpen, leaveWindow } from '../bridge';
import { errorText, isImportCancelledError } from '../bridge/errors';
import { t } from '../i18n';
import { PageDocument } from '../ui/page-document';
import { useWholeTitle } from './use-window';

/** What nobody sees any more where it was begun. The store takes it to the log. */
export const OUTCOME = 'orvane-outcome';

const underWay = new Set<Promise<unknown>>();
let isEnding = false;

/** Ends when all that was begun in this window has ended. The view may be gone then, so failures go to the log too. */
export async function allDone(): Promise<void> {
  isEnding = true;
  while (underWay.size > 0) await Promise.allSettled(underWay);
  isEnding = false;
}

/**
 * For what a button does: `run` keeps `busy` up meanwhile and turns a failure into `error`. What is asked while another
 * action is under way waits its turn; so a button that must not act twice is disabled by `busy`. Answers whether it was
 * done: an action that the user has given up, at a question or a prompt, answers false. A file dialog that they have
 * closed is no error. What fails after its view has gone is told in the log, under the name of the window or `about`.
 * With `holdsWindow` the window can't be closed meanwhile; so close it after `run`, not within.
 * A control that loses the focus because `busy` disables it gets it back.
 */
export function useAction(firstError = '', { holdsWindow = false, about = '' } = {}) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState(firstError);
  const waiting = useRef<(() => void)[]>();
  const isShown = useRef(false);
  const page = useContext(PageDocument);
  const focused = useRef<HTMLElement | null>(null);
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  // Before anybody sees the outcome: who types on at once must not lose a letter.
  useLayoutEffect(() => {
    if (!busy && page.activeElement === page.body) focused.current?.focus({ preventScroll: true });
  }, [busy, page]);

  const begin = useCallback(
    async (action: () => Promise<unknown>, failureText: string): Promise<boolean> => {
      const name = about || useWholeTitle.getState() || document.title;
      const letGo = holdsWindow ? holdWindowOpen() : () => {};
      if (waiting.current) {
        await new Promise<void>((turn) => waiting.current!.push(turn));
      } else {
        waiting.current = [];
        focused.current = page.activeElement as HTMLElement | null;
        setBusy(true);
        setError('');
      }
      const tell = (text: string) => {
        if (!isShown.current || isEnding) dispatchEvent(new CustomEvent(OUTCOME, { detail: `${name} — ${text}` }));
      };
      try {
        const isDone = (await action()) !== false;
        if (!isDone) tell(t('common.unsavedChanges')); // its question has gone with the view
        return isDone;
      } catch (failure) {
        if (isImportCancelledError(failure)) return false;
        const text = errorText(failure) || failureText;
        setError(text);
        tell(text);
        return false;
      } finally {
        letGo();
        const next = waiting.current.shift();
        if (!next) {
          waiting.current = undefined;
          setBusy(false);
        } else next();
      }
    },
    [holdsWindow, about, page],
  );
  const run = useCallback(
    (action: () => Promise<unknown>, failureText = ''): Promise<boolean> => {
      const done = begin(action, failureText);
      underWay.add(done);
      void done.finally(() => underWay.delete(done));
      return done;
    },
    [begin],
  );
  /** For its end: closes the window, unless that has been opened on something else meanwhile. */
  const leave = useCallback(async () => void (isShown.current && (await leaveWindow())), []);
  return { busy, error, setError, run, leave };
}
