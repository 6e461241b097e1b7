import type { Asked } from '../contract';
import { useAction } from './use-action';

/** For a window that sends one thing, written at `place`, and is done. */
export function useSending(place: string) {
  const action = useAction('', { holdsWindow: true, place });
  return {
    ...action,
    async send(work: (asked: Asked) => Promise<unknown>): Promise<void> {
      if (await action.run(work)) await action.leave();
    },
  };
}
