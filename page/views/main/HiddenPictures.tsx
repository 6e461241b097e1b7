import { useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { Button, Notice } from '../../ui';

/** After the page had to be loaded anew, pictures of others wait for the user: one of them may have been the reason. */
export function HiddenPictures() {
  const { t } = useI18n();
  const [areHidden, setHidden] = useState(false);
  useEffect(() => {
    orvaneInvoke('pictures:are-withheld').then(setHidden, () => {});
  }, []);
  if (!areHidden) return null;

  async function show() {
    await orvaneInvoke('pictures:show');
    location.reload(); // what is missing was noted in many places
  }

  return (
    <Notice kind="warn" onDismiss={() => setHidden(false)}>
      {t('windowError.picturesHidden')} <Button onClick={show}>{t('windowError.showPictures')}</Button>
    </Notice>
  );
}
