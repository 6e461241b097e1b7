import { useState } from 'react';
import { orvaneInvoke } from '../../../bridge';
import { useI18n } from '../../../i18n';
import { FormButtons, Notice, TextField } from '../../../ui';
import { Modal } from '../../../ui/Modal';
import { useAction } from '../../../window/use-action';

export function RedeemDialog({ onClose }: { onClose(): void }) {
  const { t } = useI18n();
  const [typed, setTyped] = useState('');
  const { busy, error, run } = useAction();
  const code = typed.trim();

  async function redeem() {
    await orvaneInvoke('forum:redeem-badge', { code });
    onClose();
  }

  return (
    <Modal
      title={t('settings.forum.redeemTitle')}
      onClose={onClose}
      onSubmit={() => code && !busy && void run(redeem)}
      footer={<FormButtons label={t('settings.forum.redeem')} busy={busy} ready={code !== ''} onCancel={onClose} />}
    >
      <TextField label={t('settings.forum.codeLabel')} value={typed} autoFocus onChange={setTyped} />
      <Notice kind="error">{error}</Notice>
    </Modal>
  );
}
