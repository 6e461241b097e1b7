import '../privilege-keys/privilege-keys.css';
import { orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import { mainStore, useMainStore } from '../../store';
import { visitOf } from '../../store/access';
import { FormButtons } from '../../ui';
import { Modal } from '../../ui/Modal';
import { useAction } from '../../window/use-action';
import { RedeemKeyFields, useRedeeming } from '../privilege-keys/RedeemKeyForm';

function FirstAdmin({ connectionId }: { connectionId: string }) {
  const { t } = useI18n();
  const action = useAction('', { about: t('privilegeKey.useTitle') });
  const at = visitOf(connectionId);
  const typing = useRedeeming(action, (token, asked) =>
    orvaneInvoke('connection:use-privilege-key', { token, ...at, ...asked }),
  );
  const close = () => mainStore().dismissPrivilegeKeyPrompt(connectionId);
  const cancel = async () => (await action.takeBack()) && close();
  return (
    <Modal
      title={t('privilegeKey.useTitle')}
      icon="client-permission_server_groups"
      width={500}
      onClose={close}
      onCancel={cancel}
      onSubmit={async () => (await typing.redeem()) && action.leave(close)}
      footer={
        <FormButtons
          label={t(action.busy ? 'common.loading' : 'privilegeKey.redeem')}
          busy={action.busy}
          isSent={action.isSent}
          ready={typing.token.trim() !== ''}
          onCancel={cancel}
        />
      }
    >
      <RedeemKeyFields firstAdmin busy={action.busy} error={action.error} typing={typing} />
    </Modal>
  );
}

/** A new server asks whoever comes first for the key that makes an administrator. */
export function FirstAdminDialog() {
  const connectionId = useMainStore((store) => {
    const isAsked = store.privilegeKeyPrompts.some((asking) => asking.connectionId === store.activeConnectionId);
    return isAsked && store.connectionState === 'connected' ? store.activeConnectionId : null;
  });
  return connectionId && <FirstAdmin key={connectionId} connectionId={connectionId} />;
}
