import { useAction } from './use-action';

/** For a window that sends one thing and is done. `onDone` is called when that was sent. */
export function useSending(onDone: () => void) {
  const action = useAction('', { holdsWindow: true });
  return {
    ...action,
    async send(work: () => Promise<unknown>): Promise<void> {
      if (!(await action.run(work))) return;
      onDone();
      await action.leave();
    },
  };
}
