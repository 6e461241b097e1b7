import { create } from 'zustand';
import { endWith, UNTIL_ANSWERED } from './endings';

/**
 * What a window asks its user, one thing at a time: a new request takes the place of the shown one, and one goes when its
 * signal ends. Both are answered with `none`.
 */
export function inTurn<Request extends { signal?: AbortSignal }, Answer>(none: Answer) {
  type Shown = Request & { id: number; answer(answer: Answer): void };
  const useShown = create<{ shown: Shown | null }>(() => ({ shown: null }));
  let count = 0;

  function ask(request: Request): Promise<Answer> {
    const { signal = UNTIL_ANSWERED } = request;
    if (signal.aborted) return Promise.resolve(none);
    useShown.getState().shown?.answer(none);
    const id = ++count;
    return new Promise((resolve) => {
      const letGo = endWith(signal, () => answer(none));
      const answer = (given: Answer) => {
        letGo();
        // What was sent may be answered when another one is shown.
        if (useShown.getState().shown?.id === id) useShown.setState({ shown: null });
        resolve(given);
      };
      useShown.setState({ shown: { ...request, id, answer } });
    });
  }
  return { useShown, ask };
}
