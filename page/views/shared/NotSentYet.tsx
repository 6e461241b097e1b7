import './shared.css';
import { t } from '../../i18n';
import { Button, Notice } from '../../ui';
import { type Form, useReturned, useSetAside } from '../../window/drafts';

/** What is no longer where it was written, of some forms or of all that the window shows. */
export function SetAside({ forms }: { forms?: Form[] }) {
  return useSetAside(forms).map(({ place, text, takeUp, discard }) => (
    <Notice key={place} kind="warn">
      <span className="set-aside">{t('common.notSent', { text })}</span>{' '}
      <Button onClick={takeUp}>{t('common.takeUp')}</Button> <Button onClick={discard}>{t('common.discard')}</Button>
    </Notice>
  ));
}

/** Above a form in which something has come back. */
export function NotSentYet() {
  const returned = useReturned();
  return (
    <>
      {returned && (
        <Notice kind="warn">
          {t(returned.wasSent ? 'common.unsavedChanges' : 'common.notSentYet')}{' '}
          <Button onClick={returned.beginAfresh}>{t('common.beginAfresh')}</Button>
        </Notice>
      )}
      <SetAside />
    </>
  );
}
