import type { Asked } from '../contract';
import { useAction } from './use-action';

/** For a window that sends one thing and is done. */
export function useSending(options: { place: string; about?: string }) {
  const action = useAction('', { holdsWindow: true, ...options });
  return {
    ...action,
    async send(work: (asked: Asked) => Promise<unknown>): Promise<void> {
      if (await action.run(work)) await action.leave();
    },
  };
}
