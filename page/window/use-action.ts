import { useCallback, useContext, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { CLOSED, holdWindowOpen, leaveWindow, orvaneSend } from '../bridge';
import { errorText, isImportCancelledError, isTakenBackError } from '../bridge/errors';
import type { Asked } from '../contract';
import { t } from '../i18n';
import { useShownQuestion } from '../ui/confirm';
import { PageDocument } from '../ui/page-document';
import { useErrand } from './errand';
import { openingNow, useClosed } from './route';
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

/** A question above the form is to be answered first. */
const isAsking = () => useShownQuestion.getState().shown !== null;

/** The window closes for its user at once. It goes when all that was begun in it has ended, unless it is opened anew. */
async function endBehind(): Promise<boolean> {
  const { number } = openingNow();
  dispatchEvent(new Event(CLOSED));
  useClosed.setState({ opening: number });
  orvaneSend('app:hide-current-window');
  await allDone();
  if (openingNow().number === number) await leaveWindow();
  return false;
}

interface Options {
  holdsWindow?: boolean;
  /** The form can't be closed before its answer. */
  isToBeSeen?: boolean;
  /** For the log, behind the window's name. */
  about?: string;
  /** The form has a "Cancel" of its own, so who closes the window hears that it wasn't sent. */
  isPart?: boolean;
  /** The log tells of its success anyway. */
  isLogged?: boolean;
  /** Where what is written in the form is kept. */
  place?: string;
}

/**
 * For what a button does: `run` keeps `busy` up meanwhile and turns a failure into `error`. What is asked while another
 * action is under way waits its turn; so a button that must not act twice is disabled by `busy`. Answers whether it was
 * done: an action that the user has given up, at a question or a prompt, answers false. A file dialog that they have
 * closed is no error. What fails after its view has gone is told in the log.
 *
 * A form's action names the form, by what it is given, in each call that changes something on a server. So `letGo` takes
 * back what the server hasn't got, and so does a form that goes by itself. Once it `isSent`, closing the form only closes
 * it, and the log tells how it has ended. What was written at `place` counts as sent from then on.
 * With `holdsWindow` the same goes for the window, so close that after `run`, not within.
 * A control that loses the focus because `busy` disables it gets it back.
 */
export function useAction(firstError = '', options: Options = {}) {
  const { holdsWindow, isToBeSeen, isPart, about, isLogged, place = '' } = options;
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState(firstError);
  const errand = useErrand(place);
  const { asked, isSent, now, follow } = errand;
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

  /** For a form that its user closes: whether it may go. */
  const letGo = async () => !waiting.current || (!(isSent && isToBeSeen) && errand.letGo());
  const newest = useRef(letGo);
  newest.current = letGo;

  const begin = useCallback(
    async (action: (asked: Asked) => Promise<unknown>, failureText: string): Promise<boolean> => {
      const name = [useWholeTitle.getState(), about].filter(Boolean).join(': ') || document.title;
      const say = (text: string, level: 'info' | 'error' = 'error') =>
        dispatchEvent(new CustomEvent(OUTCOME, { detail: { text: `${name} — ${text}`, level } }));
      const mayClose = async () => {
        if (isAsking() || !(await newest.current())) return false;
        if (isPart && !now.current.isSent) say(t('common.unsavedChanges'));
        return endBehind();
      };
      const letWindowGo = holdsWindow ? holdWindowOpen(mayClose) : () => {};
      if (waiting.current) {
        await new Promise<void>((turn) => waiting.current!.push(turn));
      } else {
        waiting.current = [];
        focused.current = page.activeElement as HTMLElement | null;
        setBusy(true);
        setError('');
      }
      const tell: typeof say = (...news) => (!isShown.current || isEnding) && say(...news);
      const end = follow();
      let isDone = false;
      try {
        isDone = (await action(asked)) !== false;
        if (!isDone)
          tell(t('common.unsavedChanges')); // its question has gone with the view
        else if (now.current.isLeft && now.current.isSent && !isLogged) tell(t('adminTools.saved'), 'info');
      } catch (failure) {
        if (isTakenBackError(failure) && now.current.isLeft) tell(t('common.notSentYet'), 'info');
        if (isImportCancelledError(failure) || isTakenBackError(failure)) return false;
        const text = errorText(failure) || failureText;
        setError(text);
        tell(text);
      } finally {
        end(isDone);
        letWindowGo();
        const next = waiting.current.shift();
        if (!next) {
          waiting.current = undefined;
          setBusy(false);
        } else next();
      }
      return isDone;
    },
    [asked, now, follow, holdsWindow, isPart, about, isLogged, page],
  );
  const run = useCallback(
    (action: (asked: Asked) => Promise<unknown>, failureText = ''): Promise<boolean> => {
      const done = begin(action, failureText);
      underWay.add(done);
      void done.finally(() => underWay.delete(done));
      return done;
    },
    [begin],
  );
  /** For its end: closes or changes the window or the form, unless that has been closed or opened anew meanwhile. */
  const leave = useCallback(async (close: () => unknown = leaveWindow) => {
    if (isShown.current) await close();
  }, []);
  return { busy, isSent, error, setError, run, letGo, leave };
}
