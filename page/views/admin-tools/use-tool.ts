import type { DependencyList } from 'react';
import { t } from '../../i18n';
import { mainStore } from '../../store';
import type { ConnectionCall } from '../../window/connection';
import { useAction } from '../../window/use-action';
import { useWholeTitle } from '../../window/use-window';
import { type Options, useConnectionLoader } from '../../window/use-loader';

/** Says at the end how what begins now has gone. The window may show something else by then. */
export function savedHere(): () => void {
  const title = useWholeTitle.getState() || document.title;
  return () => mainStore().pushLocalEvent(`${title} — ${t('adminTools.saved')}`);
}

/** What a tool shows, and what its buttons do. The log says what went well, and the list is loaded anew. */
export function useTool<T>(load: (call: ConnectionCall) => Promise<T>, inputs: DependencyList = [], options?: Options) {
  const loaded = useConnectionLoader(load, inputs, options);
  const action = useAction('', { holdsWindow: true });
  const { call } = loaded.connection;
  const act = async (change: (call: ConnectionCall) => Promise<unknown>): Promise<boolean> => {
    const logSaved = savedHere();
    const done = await action.run(() => change(call));
    if (done) logSaved();
    await loaded.reload();
    return done;
  };
  return { loaded, data: loaded.data, action, act, call };
}
