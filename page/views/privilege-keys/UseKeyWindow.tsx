import './privilege-keys.css';
import { cancelWindow } from '../../bridge';
import { t } from '../../i18n';
import { FormButtons, WindowLayout } from '../../ui';
import { useWindowConnection } from '../../window/connection';
import { useDialogParams } from '../../window/dialogs';
import { useAction } from '../../window/use-action';
import { useWindow } from '../../window/use-window';
import { RedeemKeyFields, useRedeeming } from './RedeemKeyForm';

export default function UseKeyWindow() {
  const { id, call } = useWindowConnection();
  const action = useAction('', { holdsWindow: true });
  const { token } = useDialogParams('privilege-key-use');
  const typing = useRedeeming(
    action,
    (token, asked) => call('connection:use-privilege-key', { token, ...asked }),
    token,
  );
  useWindow(t('privilegeKey.useTitle'));
  return (
    <WindowLayout
      className="privilege-key-use"
      onSubmit={async () => (await typing.redeem()) && action.leave()}
      footer={
        <FormButtons
          label={t(action.busy ? 'common.loading' : 'privilegeKey.redeem')}
          busy={action.busy}
          isSent={action.isSent}
          ready={Boolean(id && typing.token.trim())}
          onCancel={cancelWindow}
        />
      }
    >
      <RedeemKeyFields busy={action.busy} error={action.error} typing={typing} />
    </WindowLayout>
  );
}
