import { useCallback, useContext, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { CLOSED, holdWindowOpen, leaveWindow, orvaneInvoke, orvaneOn, orvaneSend } from '../bridge';
import { errorText, isImportCancelledError, isTakenBackError } from '../bridge/errors';
import type { Asked } from '../contract';
import { t } from '../i18n';
import { newId } from '../lib/numbers';
import { isElement } from '../lib/pages';
import { useShownQuestion } from '../ui/confirm';
import { PageDocument } from '../ui/page-document';
import { handOver } from './drafts';
import { useShownPrompt } from './prompt';
import { openingNow, useClosed } from './route';
import { useWholeTitle } from './use-window';

/** What has failed where nobody sees it any more. The store takes it to the log. */
export const OUTCOME = 'orvane-outcome';

/** What was begun in this window, and whether the window is needed for that. */
const underWay = new Map<Promise<unknown>, boolean>();
let isEnding = false;

/** Ends when all that was begun in this window has ended. The view may be gone then, so failures go to the log too. */
export async function allDone(): Promise<void> {
  isEnding = true;
  while (underWay.size > 0) await Promise.allSettled(underWay.keys());
  isEnding = false;
}

/** For everybody the window is gone at once. Its page goes when all that was begun there has ended, unless it is opened anew. */
async function endBehind(): Promise<void> {
  const { number } = openingNow();
  useClosed.setState({ opening: number });
  orvaneSend('app:hide-current-window');
  await allDone();
  if (openingNow().number === number) await leaveWindow();
}

const isNeeded = () => [...underWay.values()].includes(true);

window.addEventListener(CLOSED, (event) => {
  if (!isNeeded()) return;
  event.preventDefault();
  void endBehind();
});

/** For a form that is done. What an earlier one has begun in the window goes on. */
const endWindow = () => (isNeeded() ? endBehind() : leaveWindow());

/** Who has closed the window says no to whatever it would still ask. */
function answerForNobody(): void {
  if (useClosed.getState().opening !== openingNow().number) return;
  useShownQuestion.getState().shown?.answer(false);
  useShownPrompt.getState().shown?.answer(null);
}
for (const { subscribe } of [useClosed, useShownQuestion, useShownPrompt]) subscribe(answerForNobody);

/** Where one could go on writing in the open form. */
const CLOSED_FIELD =
  'fieldset:disabled :is(input:not([type="checkbox"], [type="radio"]), textarea, select):not([disabled])';

interface Options {
  /** Closed by its user, the window ends only after the action. */
  holdsWindow?: boolean;
  /** The window can't be closed before the answer. */
  isToBeSeen?: boolean;
  /** For the log, behind the window's name. */
  about?: string;
  /** Where what is written in the form is kept. */
  place?: string;
}

/**
 * For what a button does: `run` keeps `busy` up meanwhile and turns a failure into `error`. What is asked while another
 * action is under way waits its turn; so a button that must not act twice is disabled by `busy`. Answers whether it was
 * done: an action that the user has given up, at a question or a prompt, answers false. A file dialog that they have
 * closed is no error.
 *
 * What a form sends is an order: what was written at `place` is handed over, and `busy` closes the fields. It goes on
 * however the form goes, by its user's hand or because the window shows something else, and the log tells when it fails.
 * Only the form's "Cancel" takes it back, by `takeBack`, until it `isSent`; so each call that changes something on a server
 * names the form by what the action is given.
 * A control that loses the focus because `busy` disables it gets it back, or the field that was clicked meanwhile has it.
 */
export function useAction(firstError = '', options: Options = {}) {
  const { holdsWindow = false, isToBeSeen = false, about, place = '' } = options;
  const [busy, setBusy] = useState(false);
  const [isSent, setIsSent] = useState(false);
  const [error, setError] = useState(firstError);
  const waiting = useRef<(() => void)[]>();
  const order = useRef({
    errand: '',
    isSent: false,
    isTakenBack: false,
    end: (_isDone: boolean, _isTakenBack?: boolean) => {},
  });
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
  useEffect(() => {
    if (!busy) return;
    const onClick = ({ target }: Event) => {
      const field = isElement(target) && (target.closest('label')?.control ?? target);
      if (field && field.matches(CLOSED_FIELD)) focused.current = field as HTMLElement;
    };
    page.addEventListener('pointerdown', onClick, true); // a closed field hears no "mousedown"
    return () => page.removeEventListener('pointerdown', onClick, true);
  }, [busy, page]);

  /** For the form's "Cancel": whether it may go. Not when the server has just got what would be taken back. */
  const takeBack = useCallback(async (): Promise<boolean> => {
    const { current } = order;
    if (!waiting.current) return true;
    if (current.isSent) return !isToBeSeen;
    current.isTakenBack = await orvaneInvoke('app:take-back', current.errand);
    if (current.isTakenBack) current.end(false, true);
    return current.isTakenBack;
  }, [isToBeSeen]);

  const begin = useCallback(
    async (action: (asked: Asked) => Promise<unknown>, failureText: string): Promise<boolean> => {
      const name = [useWholeTitle.getState(), about].filter(Boolean).join(': ') || document.title;
      const tell = (text: string) => {
        if (!isShown.current || isEnding) dispatchEvent(new CustomEvent(OUTCOME, { detail: `${name} — ${text}` }));
      };
      // Of a form that has gone the window's "Cancel" is another one's.
      const mayClose = (isCancelled: boolean) => !isShown.current || (isCancelled ? takeBack() : !isToBeSeen);
      const letWindowGo = holdsWindow ? holdWindowOpen(mayClose) : () => {};
      if (waiting.current) {
        await new Promise<void>((turn) => waiting.current!.push(turn));
      } else {
        waiting.current = [];
        order.current = { errand: newId('form'), isSent: false, isTakenBack: false, end: handOver(place) };
        focused.current = page.activeElement as HTMLElement | null;
        setBusy(true);
        setError('');
      }
      const { current } = order;
      const { errand } = current;
      const stop = orvaneOn('app:on-errand-sent', (news) => {
        if (news.errand === errand) setIsSent((current.isSent = news.isSent));
      });
      let isDone = false;
      try {
        isDone = (await action({ errand })) !== false;
        if (!isDone && !current.isTakenBack) tell(t('common.unsavedChanges')); // its question has gone with the view
      } catch (failure) {
        if (isImportCancelledError(failure) || isTakenBackError(failure)) return false;
        const text = errorText(failure) || failureText;
        setError(text);
        tell(text);
      } finally {
        stop();
        letWindowGo();
        const next = waiting.current.shift();
        if (!next) {
          waiting.current = undefined;
          current.end(isDone);
          setIsSent(false);
          setBusy(false);
        } else next();
      }
      return isDone;
    },
    [place, takeBack, isToBeSeen, holdsWindow, about, page],
  );
  const run = useCallback(
    (action: (asked: Asked) => Promise<unknown>, failureText = ''): Promise<boolean> => {
      const done = begin(action, failureText);
      underWay.set(done, holdsWindow);
      void done.finally(() => underWay.delete(done));
      return done;
    },
    [begin, holdsWindow],
  );
  /** For its end: closes or changes the window or the form, unless that has been closed or opened anew meanwhile. */
  const leave = useCallback(async (close: () => unknown = endWindow) => {
    if (isShown.current) await close();
  }, []);
  return { busy, isSent, error, setError, run, takeBack, leave };
}
