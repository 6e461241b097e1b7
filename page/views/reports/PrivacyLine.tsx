import type { ReactNode } from 'react';
import { orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { ADDRESSES } from '../../lib/build';

export function PrivacyLine({ children }: { children: ReactNode }) {
  const { t } = useI18n();
  return (
    <span className="yorn-hint">
      {children}{' '}
      <button
        type="button"
        className="report-link"
        onClick={() => orvaneInvoke('app:open-external', ADDRESSES.privacy).catch(() => {})}
      >
        {t('reports.privacyPolicy')}
      </button>
    </span>
  );
}
