import { useEffect, useState } from 'react';
import { orvaneOn, orvaneSend } from '../../bridge';
import { useI18n } from '../../i18n';
import { wrapping } from '../../lib/wrapping';
import { storeSightings } from '../../services/contacts/contacts';
import { mainStore } from '../../store';
import { isAnywhere } from '../../store/access';
import { isSavingRecording, recordingSettled } from '../../store/recording';
import { brokenOff } from '../../store/transfers';
import { Button } from '../../ui';
import { Modal } from '../../ui/Modal';

const STAY = { quit: false, tray: false };

async function reply(choice: Partial<typeof STAY>): Promise<void> {
  if (choice.quit) {
    // A recording exists only in memory until it is saved. Nobody hears what is said until then.
    const stopped = mainStore().recording && mainStore().toggleRecording();
    orvaneSend('connection:disconnect-all');
    await stopped;
    await recordingSettled();
    storeSightings();
  }
  orvaneSend('app:confirm-quit', { ...STAY, ...choice });
}

const isOnlyRecording = () => (mainStore().recording || isSavingRecording()) && !isAnywhere(mainStore());

export function QuitQuestion() {
  const { t } = useI18n();
  const [asked, setAsked] = useState(false);
  useEffect(
    () =>
      orvaneOn('app:on-quit-confirm', (about) => {
        // Whoever installs an update knows that the program comes back.
        const losesNothing = about?.restart && !brokenOff() && !mainStore().recording;
        return losesNothing || isOnlyRecording() ? reply({ quit: true }) : setAsked(true);
      }),
    [],
  );
  if (!asked) return null;
  const lost = brokenOff();

  const answer = (choice: Partial<typeof STAY>) => () => {
    setAsked(false);
    void reply(choice);
  };
  return (
    <Modal
      role="alertdialog"
      width={540}
      title={t('desktop.closeConfirmTitle')}
      onClose={answer(STAY)}
      footer={
        <>
          <Button onClick={answer(STAY)}>{t('common.cancel')}</Button>
          <Button onClick={answer({ tray: true })}>{t('desktop.closeConfirmTray')}</Button>
          <Button variant="danger" autoFocus onClick={answer({ quit: true })}>
            {t('desktop.closeConfirmQuitConnected')}
          </Button>
        </>
      }
    >
      <p>{t('desktop.closeConfirmMessage')}</p>
      {lost && <p className={wrapping(lost)}>{lost}</p>}
      <div className="yorn-hint">{t('desktop.closeConfirmDetail')}</div>
    </Modal>
  );
}
