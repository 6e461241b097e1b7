import { useI18n } from '../../i18n';
import { Button, Notice } from '../../ui';
import { useReturned } from '../../window/drafts';

/** Above a form in which something has come back. */
export function NotSentYet() {
  const { t } = useI18n();
  const beginAfresh = useReturned();
  return (
    beginAfresh && (
      <Notice kind="warn">
        {t('common.notSentYet')} <Button onClick={beginAfresh}>{t('common.beginAfresh')}</Button>
      </Notice>
    )
  );
}
