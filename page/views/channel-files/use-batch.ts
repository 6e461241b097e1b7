import { useState } from 'react';
import { holdWindowOpen } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { t } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import { askConfirm } from '../../ui/confirm';
import { useAction } from '../../window/use-action';

export interface Batch {
  index: number;
  count: number;
}

/** What the user reads of one that went well, of several, and of each that failed. */
export interface BatchTexts {
  one(name: string): string;
  several(count: number): string;
  failure(name: string, error: string): string;
}

/** As many names as a message has room for. */
export function listed(names: string[]): string {
  const most = 20;
  const shown = names.slice(0, most).join(', ');
  return names.length > most ? `${shown} … (+${names.length - most})` : shown;
}

/** The names of all that failed for the same reason stand together. */
function told(failures: [name: string, error: string][], texts: BatchTexts): string {
  const lines = [...new Set(failures.map(([, error]) => error))].map((error) => {
    const names = failures.filter(([, why]) => why === error).map(([name]) => name);
    if (names.length === 1) return texts.failure(names[0], error);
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

  /** `act` answers false for what isn't done after all, and may add to `items`. Gives those that went well. */
  async function each<Item>(
    items: Item[],
    act: (item: Item) => Promise<unknown>,
    nameOf: (item: Item) => string,
    texts: BatchTexts,
  ): Promise<Item[]> {
    const done: Item[] = [];
    const failures: [string, string][] = [];
    const letGo = holdWindowOpen(mayClose);
    for (const [at, item] of items.entries()) {
      if (items.length > 1) setBatch({ index: at + 1, count: items.length });
      try {
        if ((await act(item)) !== false) done.push(item);
      } catch (problem) {
        failures.push([nameOf(item), errorText(problem)]);
        setError(told(failures, texts));
      }
    }
    letGo();
    setBatch(undefined);
    if (done.length > 0) setStatus(done.length === 1 ? texts.one(nameOf(done[0])) : texts.several(done.length));
    return done;
  }

  const begin = (work: () => Promise<unknown>) => {
    if (!busy) setStatus('');
    return run(work);
  };
  return { busy, error, setError, status, setStatus, batch, begin, each };
}
