import { type ReactNode, useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { Button, Notice } from '../../ui';

/** What the program left out when the page had to be loaded anew, since it may have been the reason. */
export function LeftOut() {
  const { t } = useI18n();
  const [pictures, setPictures] = useState(false);
  const [theme, setTheme] = useState('');
  useEffect(() => {
    orvaneInvoke('pictures:are-withheld').then(setPictures, () => {});
    orvaneInvoke('theme:take-left-out').then(setTheme, () => {});
  }, []);

  async function showPictures() {
    await orvaneInvoke('pictures:show');
    location.reload(); // many views have noted that their pictures are missing
  }

  const notice = (text: ReactNode, dismiss: () => void) => (
    <Notice kind="warn" onDismiss={dismiss}>
      {text}
    </Notice>
  );
  return (
    <>
      {theme && notice(t('windowError.themeLeftOut', { name: theme }), () => setTheme(''))}
      {pictures &&
        notice(
          <>
            {t('windowError.picturesHidden')} <Button onClick={showPictures}>{t('windowError.showPictures')}</Button>
          </>,
          () => setPictures(false),
        )}
    </>
  );
}
