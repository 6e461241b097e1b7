import { orvaneSend } from '../../bridge';
import { useI18n } from '../../i18n';
import { mainStore, useMainStore } from '../../store';
import { Button, EmptyState, Spinner } from '../../ui';

/** In the place of a tree that isn't there: what is going on, or the way to a server. */
export function NoServer() {
  const { t } = useI18n();
  const state = useMainStore((store) => store.connectionState);
  const { disconnect, pushError } = mainStore();
  if (state !== 'disconnected' && state !== 'error') {
    return (
      <EmptyState icon={<Spinner size={22} />}>
        {state === 'reconnecting' ? t('status.reconnecting') : t('status.connecting')}
        {state === 'reconnecting' && (
          <Button onClick={() => void disconnect().catch(pushError)}>{t('disconnectNotice.cancelReconnect')}</Button>
        )}
      </EmptyState>
    );
  }
  return (
    <EmptyState
      icon={<img src="/brand/logo-128.png" alt="" width={56} height={56} draggable={false} />}
      title={state === 'error' ? t('status.connectionFailed') : t('status.disconnected')}
    >
      <span>{t('channelTree.emptyHint')}</span>
      <Button variant="primary" onClick={() => orvaneSend('app:open-connect-window')}>
        {t('channelTree.connect')}
      </Button>
    </EmptyState>
  );
}
