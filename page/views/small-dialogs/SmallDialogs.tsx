import { type ComponentType, lazy, Suspense, useEffect } from 'react';
import type { Person } from '../../contract';
import { t } from '../../i18n';
import { followSetting } from '../../lib/settings';
import { LISTS_ASKED_KEY } from '../../services/whisper/lists';
import { mainStore, type MainStore, useMainStore } from '../../store';
import { Modal } from '../../ui/Modal';
import { hasRoute } from '../../window/windows';
import { ClientVolumeDialog } from './ClientVolumeDialog';
import { DisconnectNoticeDialog } from './DisconnectNoticeDialog';
import { PokeButtons, PokeList } from './PokeList';
import { BanDialog, KickDialog, PokeDialog } from './requests';
import './small-dialogs.css';

const WhisperListsDialog = lazy(() => import('../whisper-lists/WhisperListsDialog'));

interface WhileProps<Field extends keyof MainStore> {
  field: Field;
  show: ComponentType<NonNullable<MainStore[Field]> & object>;
}

/** By whom it is about, not by their number: that changes when they leave or come back. */
function subjectOf(request: object): string {
  const { clientId: _, ...about } = request as Partial<Person>;
  return JSON.stringify(about.clientUniqueId ? about : request);
}

/** Shows a dialog while the store holds its request. One about something else makes it anew; a failed try does not. */
function While<Field extends keyof MainStore>({ field, show: Dialog }: WhileProps<Field>) {
  const request = useMainStore((state) => state[field]);
  return request && typeof request === 'object' ? <Dialog key={subjectOf(request)} {...request} /> : null;
}

function ReceivedPokes() {
  const pokes = useMainStore((state) => state.receivedPokes);
  const close = mainStore().clearReceivedPokes;
  if (pokes.length === 0) return null;
  return (
    <Modal
      title={t('poke.receivedTitle')}
      icon="client-poke"
      onClose={close}
      footer={<PokeButtons autoFocus newest={pokes[0]} onDismiss={close} />}
    >
      <PokeList pokes={pokes} />
    </Modal>
  );
}

function WhisperLists() {
  const open = useMainStore((state) => state.whisperListsDialogOpen);
  useEffect(() => followSetting(LISTS_ASKED_KEY, () => hasRoute() || mainStore().setWhisperListsDialogOpen(true)), []);
  return open ? (
    <Suspense>
      <WhisperListsDialog />
    </Suspense>
  ) : null;
}

/** Mounted once in each window that shows the channel tree. */
export function SmallDialogs() {
  return (
    <>
      <While field="kickRequest" show={KickDialog} />
      <While field="banRequest" show={BanDialog} />
      <While field="volumeDialogTarget" show={ClientVolumeDialog} />
      <While field="pokeSendTarget" show={PokeDialog} />
      <ReceivedPokes />
      <WhisperLists />
      <While field="disconnectNotice" show={DisconnectNoticeDialog} />
    </>
  );
}
