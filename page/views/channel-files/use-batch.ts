import { useRef, useState } from 'react';
import { holdWindowOpen } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { askConfirm } from '../../ui/confirm';
import { useAction } from '../../window/use-action';
import type { Work } from './works';

/** The file that it is at. */
export interface Batch {
  work: Work;
  name: string;
  index: number;
  count: number;
}

/** What an act gives for a file whose turn comes again after all others. */
export const LATER = Symbol();

/** As many names as a message has room for. */
export function listed(names: string[]): string {
  const most = 20;
  const shown = names.slice(0, most).join(', ');
  return names.length > most ? `${shown} … (+${names.length - most})` : shown;
}

/** The names of all that failed for the same reason stand together. */
function told(failures: [name: string, error: string][], work: Work): string {
  const lines = [...new Set(failures.map(([, error]) => error))].map((error) => {
    const names = failures.filter(([, why]) => why === error).map(([name]) => name);
    if (names.length === 1) return work.failure(names[0], error);
    return t('channelFiles.severalFailed', { count: names.length, names: listed(names), error });
  });
  return lines.join(' ');
}

const mayClose = () =>
  askConfirm({
    title: t('window.close'),
    message: t('channelFiles.closeWhileBusy'),
    confirmLabel: t('window.close'),
    signal: UNTIL_ANSWERED,
  });

/** What is done to several files, one after the other. One that fails is named, and the next one follows. */
export function useBatch() {
  const { busy, error, setError, run } = useAction();
  const [batch, setBatch] = useState<Batch>();
  const [status, setStatus] = useState('');
  const failed = useRef('');

  /** `act` answers false for what isn't done after all. Gives those that went well. */
  async function each<Item>(
    work: Work,
    items: Item[],
    nameOf: (item: Item) => string,
    act: (item: Item) => Promise<unknown>,
  ): Promise<Item[]> {
    const queue = [...items];
    const done: Item[] = [];
    const failures: [string, string][] = [];
    const letGo = holdWindowOpen(mayClose);
    let index = 1;
    for (const item of queue) {
      const name = nameOf(item);
      if (items.length > 1) setBatch({ work, name, index, count: items.length });
      try {
        const outcome = await act(item);
        if (outcome === LATER) {
          queue.push(item);
          continue;
        }
        if (outcome !== false) done.push(item);
      } catch (problem) {
        failures.push([name, errorText(problem)]);
        setError((failed.current = told(failures, work)));
      }
      index++;
    }
    letGo();
    setBatch(undefined);
    if (done.length > 0) setStatus(done.length === 1 ? work.one(nameOf(done[0])) : work.several(done.length));
    return done;
  }

  const begin = (work: () => Promise<unknown>) => {
    if (!busy) setStatus('');
    return run(async () => {
      failed.current = '';
      const outcome = await work();
      if (failed.current) throw new Error(failed.current);
      return outcome;
    });
  };
  return { busy, error, setError, status, setStatus, batch, begin, each };
}
