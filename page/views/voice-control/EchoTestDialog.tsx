import { useEffect, useState } from 'react';
import { orvaneInvoke, orvaneSend } from '../../bridge';
import { errorText } from '../../bridge/errors';
import { useI18n } from '../../i18n';
import { storedDevice } from '../../services/audio/preferences';
import { mainStore, useMainStore } from '../../store';
import { Button, Notice } from '../../ui';
import { Modal } from '../../ui/Modal';
import { useMonitor } from '../settings/level-and-monitor';

const GAIN = 0.85;

function EchoTest() {
  const { t } = useI18n();
  const active = useMainStore((state) => state.echoTestActive);
  const [error, setError] = useState('');
  const close = () => mainStore().setEchoTestOpen(false);

  useMonitor(active, storedDevice('input'), GAIN, (failure) => {
    setError(errorText(failure));
    mainStore().setEchoTestActive(false);
  });
  useEffect(() => {
    if (!active) return;
    setError('');
    // Meanwhile the engine sends nothing: the test is for the user's own ears.
    orvaneInvoke('voice:start-mic-level-test', { inputDeviceId: '', inputDeviceName: '' }).catch(() => {});
    return () => orvaneSend('voice:stop-mic-level-test');
  }, [active]);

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
      <Notice kind="error">{error}</Notice>
    </Modal>
  );
}

export const EchoTestDialog = () => (useMainStore((state) => state.echoTestOpen) ? <EchoTest /> : null);
