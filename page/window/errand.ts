// What a form has set going on a server. Until the server has some of it, its user can take it back.
import { useCallback, useEffect, useRef, useState } from 'react';
import { orvaneInvoke, orvaneOn } from '../bridge';
import { newId } from '../lib/numbers';
import { draftIn, handOver } from './drafts';

/** Each call names the form by `asked`. What was written at `place` counts as sent once the server has it. */
export function useErrand(place: string) {
  const [asked] = useState(() => ({ errand: newId('form') }));
  const [isSent, setIsSent] = useState(false);
  /** `isLeft`: the form has gone meanwhile, by its user or because the window shows something else. */
  const now = useRef({ isUnderWay: false, isSent: false, isLeft: false });
  const takeBack = useCallback(() => orvaneInvoke('app:take-back', asked.errand), [asked]);

  // Nobody would see that it waits, and the next opening says that it wasn't sent.
  useEffect(() => {
    const errand = now.current;
    return () => {
      errand.isLeft = errand.isUnderWay;
      if (errand.isLeft && !errand.isSent) void takeBack();
    };
  }, [takeBack]);

  /** Follows what becomes of it until the answer is called, which is told whether all was done. */
  const follow = useCallback(() => {
    const written = draftIn(place);
    let settle: ReturnType<typeof handOver> | undefined;
    const take = (isSent: boolean) => {
      now.current.isSent = isSent;
      if (!isSent && now.current.isLeft) return void takeBack();
      setIsSent(isSent);
      settle?.(false);
      settle = isSent ? handOver(place) : undefined;
    };
    const stop = orvaneOn('app:on-errand-sent', (news) => news.errand === asked.errand && take(news.isSent));
    now.current.isUnderWay = true;
    return (isDone: boolean) => {
      stop();
      // Not everything goes to a server.
      if (isDone && !settle && draftIn(place) === written) settle = handOver(place);
      settle?.(isDone);
      Object.assign(now.current, { isUnderWay: false, isSent: false });
      setIsSent(false);
    };
  }, [asked, place, takeBack]);

  /** For a form that its user closes. False when the server has just got what they would take back. */
  const letGo = useCallback(async (): Promise<boolean> => {
    if (now.current.isSent) return true;
    const isTakenBack = await takeBack();
    if (isTakenBack) now.current.isUnderWay = false;
    return isTakenBack;
  }, [takeBack]);
  return { asked, isSent, now, follow, letGo };
}
