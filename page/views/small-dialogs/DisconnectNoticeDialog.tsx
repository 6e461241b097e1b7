import { useEffect, useState } from 'react';
import type { DisconnectNotice } from '../../contract';
import { t } from '../../i18n';
import { wrapping } from '../../lib/wrapping';
import { mainStore, useMainStore } from '../../store';
import { Button, Notice, onFirstClick } from '../../ui';
import { Modal } from '../../ui/Modal';
import { isWriting } from '../../voice-control/writing';
import { useAction } from '../../window/use-action';
import { GoBack } from '../shared/GoBack';

const SHOWN_WHILE_RECONNECTING_MS = 6000;

/** The notice may be of a tab in the background, so it names its connection. */
export function DisconnectNoticeDialog({
  title,
  message,
  serverName,
  reconnecting,
  connectionId,
}: DisconnectNotice & { connectionId?: string }) {
  const { clearDisconnectNotice: close, disconnect, pushError } = mainStore();
  const tab = useMainStore((state) => state.connections.find(({ id }) => id === connectionId));
  const isTrying = reconnecting && tab?.state !== 'connected';
  const { busy: leaving, run } = useAction();
  // Whoever is writing goes on, and the next space that they type must not dismiss what nobody has read.
  const [leavesFocus] = useState(isWriting);

  useEffect(() => {
    const timer = reconnecting ? setTimeout(close, SHOWN_WHILE_RECONNECTING_MS) : undefined;
    return () => clearTimeout(timer);
  }, [reconnecting, close]);

  return (
    <Modal
      role="alertdialog"
      title={title}
      icon={reconnecting ? 'client-warning' : 'client-disconnect'}
      leavesFocus={leavesFocus}
      onClose={close}
      footer={
        <>
          {isTrying && (
            <Button disabled={leaving} onClick={() => run(() => disconnect(connectionId).catch(pushError))}>
              {leaving ? t('disconnectNotice.disconnecting') : t('disconnectNotice.cancelReconnect')}
            </Button>
          )}
          <GoBack tab={tab} />
          <Button variant="primary" autoFocus={!leavesFocus} onClick={onFirstClick(close)}>
            {t('common.ok')}
          </Button>
        </>
      }
    >
      {serverName && (
        <strong className="yorn-ellipsis" dir="auto">
          {serverName}
        </strong>
      )}
      <p className={wrapping(message)}>{message}</p>
      {isTrying && <Notice>{t('disconnectNotice.reconnectHint')}</Notice>}
    </Modal>
  );
}
