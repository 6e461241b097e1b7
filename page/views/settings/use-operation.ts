import { useState } from 'react';
import { useAction } from '../../window/use-action';

/** What a page's buttons do, one at a time: `doing` names it. */
export function useOperation() {
  const { run, ...action } = useAction();
  const [name, setName] = useState('');
  return {
    ...action,
    doing: action.busy ? name : '',
    run(next: string, failureText: string, act: () => Promise<unknown>) {
      setName(next);
      return run(act, failureText);
    },
  };
}
