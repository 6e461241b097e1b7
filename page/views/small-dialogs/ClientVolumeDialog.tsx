import { useState } from 'react';
import type { Person } from '../../contract';
import { useI18n } from '../../i18n';
import { gainToPercent, gainToSlider, percentLabel, sliderToGain } from '../../services/audio/client-audio';
import { shortName } from '../../services/contacts/rules';
import { mainStore } from '../../store';
import { Button, FormButtons, Slider, Spacer } from '../../ui';
import { Modal } from '../../ui/Modal';

const UNCHANGED = 100;

/** Every move is heard at once; cancelling goes back to the volume that it began with. */
export function ClientVolumeDialog({ clientId, clientUniqueId, nickname }: Person & { nickname: string }) {
  const { t } = useI18n();
  const { clientAudio, setClientLocalAudio, clearVolumeDialog } = mainStore();
  const [startVolume] = useState(clientAudio[clientId]?.volume ?? 100);
  const [position, setPosition] = useState(Math.max(0, Math.round(gainToSlider(startVolume / 100))));
  const [percent, setPercent] = useState(startVolume);

  function move(to: number) {
    setPosition(to);
    setPercent(sliderToGain(to) * 100);
    setClientLocalAudio(clientId, { volume: gainToPercent(sliderToGain(to)) }, clientUniqueId);
  }

  function cancel() {
    setClientLocalAudio(clientId, { volume: startVolume }, clientUniqueId);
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
          <Button onClick={() => move(UNCHANGED)}>{t('clientVolume.reset')}</Button>
          <Spacer />
          <FormButtons label={t('common.ok')} onCancel={cancel} />
        </>
      }
    >
      <Slider
        label={t('clientVolume.volume')}
        hint={t('clientVolume.hint')}
        max={200}
        value={position}
        valueText={percentLabel(percent)}
        onChange={move}
      />
    </Modal>
  );
}
