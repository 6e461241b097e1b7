import { useEffect } from 'react';
import { orvaneSend } from '../../bridge';
import { useI18n } from '../../i18n';
import { useDeviceFault } from '../../services/audio/device-faults';
import { onKeyboardLost } from '../../services/keymap/hotkeys';
import { mainStore, useMainStore } from '../../store';
import { Button, Notice } from '../../ui';
import { Modal } from '../../ui/Modal';

function EchoTest() {
  const { t } = useI18n();
  const active = useMainStore((state) => state.echoTestActive);
  const fault = useDeviceFault('input');
  const close = () => mainStore().setEchoTestOpen(false);

  // The engine sends nothing from the opening on: the test is for the user's own ears.
  useEffect(
    () => orvaneSend('voice:start-mic-level-test', { inputDeviceId: '', inputDeviceName: '', isHeard: active }),
    [active],
  );
  useEffect(() => () => orvaneSend('voice:stop-mic-level-test'), []);
  useEffect(() => onKeyboardLost(close), []);

  return (
    <Modal
      title={t('echoTest.title')}
      icon="client-capture"
      onClose={close}
      footer={
        <>
          <Button onClick={close}>{t('common.close')}</Button>
          <Button variant="primary" autoFocus onClick={() => mainStore().setEchoTestActive(!active)}>
            {active ? t('echoTest.stop') : t('echoTest.start')}
          </Button>
        </>
      }
    >
      <p>{t('echoTest.hint')}</p>
      <Notice kind="error">{fault}</Notice>
    </Modal>
  );
}

export const EchoTestDialog = () => (useMainStore((state) => state.echoTestOpen) ? <EchoTest /> : null);
