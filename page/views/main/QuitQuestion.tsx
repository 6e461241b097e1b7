import { useEffect, useRef, useState } from 'react';
import { orvaneOn, orvaneSend } from '../../bridge';
import { useI18n } from '../../i18n';
import { storeSightings } from '../../services/contacts/contacts';
import { mainStore } from '../../store';
import { isAnywhere } from '../../store/access';
import { isSavingRecording, recordingSettled } from '../../store/recording';
import { Button } from '../../ui';
import { Modal } from '../../ui/Modal';

const STAY = { quit: false, tray: false };

async function reply(choice: Partial<typeof STAY>): Promise<void> {
  if (choice.quit) {
    // A recording exists only in memory until it is saved.
    if (mainStore().recording) await mainStore().toggleRecording();
    await recordingSettled();
    storeSightings();
  }
  orvaneSend('app:confirm-quit', { ...STAY, ...choice });
}

const isOnlyRecording = () => (mainStore().recording || isSavingRecording()) && !isAnywhere(mainStore());

const MOST_NAMED = 4;

/** The names of the files that are under way, in whichever window they were chosen. */
function useTransfers() {
  const running = useRef(new Map<number, string>());
  useEffect(
    () =>
      orvaneOn('connection:on-file-transfer-progress', ({ id, name, status }) => {
        if (status === 'running') running.current.set(id, name);
        else running.current.delete(id);
      }),
    [],
  );
  return running.current;
}

export function QuitQuestion() {
  const { t } = useI18n();
  const [asked, setAsked] = useState(false);
  const transfers = useTransfers();
  useEffect(
    () =>
      orvaneOn('app:on-quit-confirm', (about) => {
        // Whoever installs an update knows that the program comes back.
        const losesNothing = about?.restart && transfers.size === 0 && !mainStore().recording;
        return losesNothing || isOnlyRecording() ? reply({ quit: true }) : setAsked(true);
      }),
    [transfers],
  );
  if (!asked) return null;
  const names = [...transfers.values()];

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
      {names.length > 0 && (
        <div className="quit-lost">
          {t('desktop.closeConfirmTransfers')}
          <ul>
            {names.slice(0, MOST_NAMED).map((name, at) => (
              <li key={at} className="yorn-ellipsis" dir="auto">
                {name}
              </li>
            ))}
            {names.length > MOST_NAMED && <li>…</li>}
          </ul>
        </div>
      )}
      <div className="yorn-hint">{t('desktop.closeConfirmDetail')}</div>
    </Modal>
  );
}
