// What a form has set going on a server. Until the server has some of it, its user can take it back.
import { useCallback, useRef, useState } from 'react';
import { orvaneInvoke, orvaneOn } from '../bridge';
import { newId } from '../lib/numbers';
import { draftIn, handOver } from './drafts';

/** Each call names the form by `asked`. What was written at `place` counts as sent once the server has it. */
export function useErrand(place: string) {
  const [asked] = useState(() => ({ errand: newId('form') }));
  const [isSent, setIsSent] = useState(false);
  const now = useRef({ isSent: false, isLetGo: false });

  /** Follows what becomes of it until the answer is called, which is told whether all was done. */
  const follow = useCallback(() => {
    const written = draftIn(place);
    let settle: ReturnType<typeof handOver> | undefined;
    const take = (isSent: boolean) => {
      if (now.current.isLetGo) return; // it is out of its user's hands, also while it waits again
      now.current.isSent = isSent;
      setIsSent(isSent);
      settle?.(false);
      settle = isSent ? handOver(place) : undefined;
    };
    const stop = orvaneOn('app:on-errand-sent', (news) => news.errand === asked.errand && take(news.isSent));
    return (isDone: boolean) => {
      stop();
      // Not everything goes to a server.
      if (isDone && !settle && draftIn(place) === written) settle = handOver(place);
      settle?.(isDone);
      now.current.isSent = false;
      setIsSent(false);
    };
  }, [asked, place]);

  /** For a form that its user closes. False when the server has just got what they would take back. */
  const letGo = useCallback(async (): Promise<boolean> => {
    now.current.isLetGo = now.current.isSent;
    return now.current.isLetGo || orvaneInvoke('app:take-back', asked.errand);
  }, [asked]);
  const isLetGo = useCallback(() => now.current.isLetGo, []);
  return { asked, isSent, follow, letGo, isLetGo };
}
