import type { DependencyList } from 'react';
import { t } from '../../i18n';
import { mainStore } from '../../store';
import type { ConnectionCall } from '../../window/connection';
import { useAction } from '../../window/use-action';
import { type Options, useConnectionLoader } from '../../window/use-loader';

/** For what a tool's buttons do. The log says so when it went well. */
export function useAct() {
  const action = useAction('', { holdsWindow: true });
  const act = async (what: () => Promise<unknown>): Promise<boolean> => {
    const done = await action.run(what);
    if (done) mainStore().pushLocalEvent(t('adminTools.saved'));
    return done;
  };
  return { ...action, act };
}

/** What a tool shows, and what its buttons do. After each of those the list is loaded anew. */
export function useTool<T>(load: (call: ConnectionCall) => Promise<T>, inputs: DependencyList = [], options?: Options) {
  const loaded = useConnectionLoader(load, inputs, options);
  const { act: run, ...action } = useAct();
  const { call } = loaded.connection;
  const act = async (change: (call: ConnectionCall) => Promise<unknown>): Promise<boolean> => {
    const done = await run(() => change(call));
    await loaded.reload();
    return done;
  };
  return { loaded, data: loaded.data, action, act, call };
}
