import { useState } from 'react';
import type { Person } from '../../contract';
import { t } from '../../i18n';
import { shortName } from '../../services/contacts/rules';
import { mainStore } from '../../store';
import { Button, FormButtons, Spacer } from '../../ui';
import { Modal } from '../../ui/Modal';
import { VolumeSlider } from '../shared/VolumeSlider';

const UNCHANGED = 100;

/** Every move is heard at once; cancelling goes back to the volume that it began with. */
export function ClientVolumeDialog({ clientId, clientUniqueId, nickname }: Person & { nickname: string }) {
  const { clientAudio, setClientLocalAudio, clearVolumeDialog } = mainStore();
  const [startVolume] = useState(clientAudio[clientId]?.volume ?? UNCHANGED);
  const [volume, setVolume] = useState(startVolume);

  function change(to: number) {
    setVolume(to);
    setClientLocalAudio(clientId, { volume: to }, clientUniqueId);
  }

  function cancel() {
    change(startVolume);
    clearVolumeDialog();
  }

  return (
    <Modal
      title={t('clientVolume.title', { name: shortName(nickname) })}
      icon="client-volume"
      onClose={cancel}
      onSubmit={clearVolumeDialog}
      footer={
        <>
          <Button onClick={() => change(UNCHANGED)}>{t('clientVolume.reset')}</Button>
          <Spacer />
          <FormButtons label={t('common.ok')} onCancel={cancel} />
        </>
      }
    >
      <VolumeSlider label={t('clientVolume.volume')} hint={t('clientVolume.hint')} percent={volume} onChange={change} />
    </Modal>
  );
}
