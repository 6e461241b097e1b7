import { type ReactNode, useEffect, useState } from 'react';
import { isOrvaneAvailable } from '../../bridge';
import { useI18n } from '../../i18n';
import { EmptyState } from '../../ui';

/** Shows its children once the program is there, and says so when the page was opened without it. */
export function ApiGate({ children }: { children: ReactNode }) {
  const { t } = useI18n();
  const [available, setAvailable] = useState(isOrvaneAvailable);
  const [overdue, setOverdue] = useState(false);
  useEffect(() => {
    if (available) return;
    const looking = setInterval(() => setAvailable(isOrvaneAvailable()), 16);
    const waiting = setTimeout(() => setOverdue(true), 2500);
    return () => {
      clearInterval(looking);
      clearTimeout(waiting);
    };
  }, [available]);

  if (available) return children;
  return (
    <div className="app-shell">
      {overdue && (
        <EmptyState title="Orvane API unavailable">
          <span>{t('api.missingHint')}</span>
          <code>./run</code>
          <span>{t('api.missingBrowserNote')}</span>
        </EmptyState>
      )}
    </div>
  );
}
