import { useState } from 'react';
import { errorText, isImportCancelledError } from '../../bridge/errors';
import { useI18n } from '../../i18n';
import { useAction } from '../../window/use-action';

/** What a page's buttons do, one at a time: `busy` names it. */
export function useOperation() {
  const { t } = useI18n();
  const { busy, error, setError, run } = useAction();
  const [name, setName] = useState('');
  return {
    busy: busy ? name : '',
    error,
    show: (failure: unknown, failed: string) => setError(errorText(failure) || t(failed)),
    /** `failed` is the catalog key for a failure without words. */
    run(next: string, failed: string, action: () => Promise<unknown>) {
      setName(next);
      const unlessCancelled = async () => {
        await action().catch((failure) => {
          if (!isImportCancelledError(failure)) throw failure;
        });
      };
      return run(unlessCancelled, t(failed));
    },
  };
}
