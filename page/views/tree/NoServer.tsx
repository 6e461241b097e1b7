import { orvaneSend } from '../../bridge';
import { useI18n } from '../../i18n';
import { wrapping } from '../../lib/wrapping';
import { mainStore, useMainStore } from '../../store';
import { Button, EmptyState, OneLine, Spinner } from '../../ui';
import { GoBack } from '../shared/GoBack';

/** In the place of a tree that isn't there: what is going on, or the way to a server. */
export function NoServer() {
  const { t } = useI18n();
  const state = useMainStore((store) => store.connectionState);
  const tab = useMainStore((store) => store.connections.find(({ id }) => id === store.activeConnectionId));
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
  const { title, message = '' } = tab?.ended ?? {};
  return (
    <EmptyState
      icon={<img src="/brand/logo-128.png" alt="" width={56} height={56} draggable={false} />}
      title={title || (state === 'error' ? t('status.connectionFailed') : t('status.disconnected'))}
    >
      {title && <OneLine>{tab?.label}</OneLine>}
      <span key={wrapping(message)} className={wrapping(message)}>
        {message || t('channelTree.emptyHint')}
      </span>
      <GoBack tab={tab} />
      <Button variant="primary" onClick={() => orvaneSend('app:open-connect-window')}>
        {t('channelTree.connect')}
      </Button>
    </EmptyState>
  );
}
