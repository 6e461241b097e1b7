import type { ComponentType } from 'react';
import { useI18n } from '../../i18n';
import { mainStore, type MainStore, useMainStore } from '../../store';
import { Button } from '../../ui';
import { Modal } from '../../ui/Modal';
import { ClientVolumeDialog } from './ClientVolumeDialog';
import { DisconnectNoticeDialog } from './DisconnectNoticeDialog';
import { PokeButtons, PokeList } from './PokeList';
import { BanDialog, ChannelPasswordDialog, KickDialog, PokeDialog } from './requests';
import './small-dialogs.css';

interface WhileProps<Field extends keyof MainStore> {
  field: Field;
  show: ComponentType<NonNullable<MainStore[Field]> & object>;
}

/** Shows a dialog while the store holds its request. Another request makes it anew; a failed try does not. */
function While<Field extends keyof MainStore>({ field, show: Dialog }: WhileProps<Field>) {
  const request = useMainStore((state) => state[field]);
  return request && typeof request === 'object' ? <Dialog key={JSON.stringify(request)} {...request} /> : null;
}

function ReceivedPokes() {
  const { t } = useI18n();
  const pokes = useMainStore((state) => state.receivedPokes);
  const close = mainStore().clearReceivedPokes;
  if (pokes.length === 0) return null;
  return (
    <Modal
      title={t('poke.receivedTitle')}
      icon="client-poke"
      onClose={close}
      footer={<PokeButtons autoFocus serverName={pokes[0].serverName} onDismiss={close} />}
    >
      <PokeList pokes={pokes} />
    </Modal>
  );
}

function WhisperListsNotice() {
  const { t } = useI18n();
  const close = () => mainStore().setWhisperListsDialogOpen(false);
  if (!useMainStore((state) => state.whisperListsDialogOpen)) return null;
  const button = (
    <Button variant="primary" autoFocus onClick={close}>
      {t('common.ok')}
    </Button>
  );
  return (
    <Modal title={t('menu.self.whisperLists')} icon="client-whisperlists" onClose={close} footer={button}>
      <p>{t('windowError.notInThisVersion')}</p>
    </Modal>
  );
}

/** Mounted once in each window that shows the channel tree. */
export function SmallDialogs() {
  return (
    <>
      <While field="channelPasswordRequest" show={ChannelPasswordDialog} />
      <While field="kickRequest" show={KickDialog} />
      <While field="banRequest" show={BanDialog} />
      <While field="volumeDialogTarget" show={ClientVolumeDialog} />
      <While field="pokeSendTarget" show={PokeDialog} />
      <ReceivedPokes />
      <WhisperListsNotice />
      <While field="disconnectNotice" show={DisconnectNoticeDialog} />
    </>
  );
}
