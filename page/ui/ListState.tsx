import type { ReactNode } from 'react';
import { t } from '../i18n';
import { Button } from './Button';
import { EmptyState, Spinner } from './layout';

interface Props {
  /** What `useLoader` or `useConnectionLoader` answers. */
  of: {
    data: unknown;
    error: string;
    loading: boolean;
    reload(): Promise<void>;
    connection?: { id: string | null; connected: boolean };
  };
  /** How many there are, and how many of them are left by the search. */
  count: number;
  shown?: number;
  /** The title above the text of a failure. */
  failed?: string;
  empty: ReactNode;
  /** Below it, set in a smaller way. */
  emptyHint?: ReactNode;
  noMatch?: ReactNode;
  /** Drawn when there is something to show. */
  children: ReactNode;
}

/** In the place of a list: why there is none to see. */
export function ListState({ of: { data, error, loading, reload, connection }, count, shown = count, ...texts }: Props) {
  if (connection && !connection.id) return <EmptyState>{t('status.disconnected')}</EmptyState>;
  // Else a window that is opened meanwhile would be empty.
  if (count === 0 && data === undefined && !error && connection?.connected === false)
    return <EmptyState icon={<Spinner />}>{t('status.reconnecting')}</EmptyState>;
  if (count === 0 && loading) return <EmptyState icon={<Spinner />}>{t('common.loading')}</EmptyState>;
  if (count === 0 && error)
    return (
      <div role="alert" className="yorn-list-failed">
        <EmptyState title={texts.failed ?? t('common.loadFailed')}>
          <span dir="auto">{error}</span>
          <Button onClick={reload}>{t('common.refresh')}</Button>
        </EmptyState>
      </div>
    );
  if (count === 0 && data === undefined) return null;
  if (count === 0 && !texts.emptyHint) return <EmptyState>{texts.empty}</EmptyState>;
  if (count === 0) return <EmptyState title={texts.empty}>{texts.emptyHint}</EmptyState>;
  if (shown === 0) return <EmptyState>{texts.noMatch ?? t('common.noMatches')}</EmptyState>;
  return texts.children;
}
