import type { DependencyList } from 'react';
import { errorText, isMissingPermissionError } from '../../bridge/errors';
import { t } from '../../i18n';
import type { ConnectionCall } from '../../window/connection';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';

async function explained<T>(answer: Promise<T>): Promise<T> {
  try {
    return await answer;
  } catch (error) {
    throw isMissingPermissionError(error) ? new Error(`${t('adminTools.denied')} ${errorText(error)}`) : error;
  }
}

/** What a tool shows, and what its buttons do. After each of those the list is loaded anew. */
export function useTool<T>(load: (call: ConnectionCall) => Promise<T>, inputs: DependencyList = []) {
  const loaded = useConnectionLoader((call) => explained(load(call)), inputs);
  const action = useAction('', { holdsWindow: true });
  const { call } = loaded.connection;
  const act = async (change: (call: ConnectionCall) => Promise<unknown>): Promise<boolean> => {
    const done = await action.run(() => explained(change(call)));
    await loaded.reload();
    return done;
  };
  return { loaded, data: loaded.data, action, act, call };
}

/** For a form that sends one thing and is done. */
export function useSending(done: () => unknown) {
  const action = useAction('', { holdsWindow: true });
  const send = async (what: () => Promise<unknown>) => {
    if (await action.run(() => explained(what()))) done();
  };
  return { ...action, send };
}
