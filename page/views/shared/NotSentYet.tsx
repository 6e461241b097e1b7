import { t } from '../../i18n';
import { Button, Notice } from '../../ui';
import { useReturned } from '../../window/drafts';

/** Above a form in which something has come back. */
export function NotSentYet() {
  const beginAfresh = useReturned();
  return (
    beginAfresh && (
      <Notice kind="warn">
        {t('common.notSentYet')} <Button onClick={beginAfresh}>{t('common.beginAfresh')}</Button>
      </Notice>
    )
  );
}
