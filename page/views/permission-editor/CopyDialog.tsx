import { useState } from 'react';
import type { PermissionGroupInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { FormButtons, Notice, Select } from '../../ui';
import { askConfirm } from '../../ui/confirm';
import { Modal } from '../../ui/Modal';
import { useAction } from '../../window/use-action';

interface Props {
  source: PermissionGroupInfo;
  groups: PermissionGroupInfo[];
  /** Ends the question whether to go on. */
  signal: AbortSignal;
  onClose(): void;
  onCopy(groupId: number): Promise<unknown>;
}

/** Gives another group the permissions of this one. */
export function CopyDialog({ source, groups, signal, onClose, onCopy }: Props) {
  const { t } = useI18n();
  const others = groups.filter(({ id }) => id !== source.id);
  // None at first: it loses the permissions that it has, and next to a new group mostly stands the administrators'.
  const [target, setTarget] = useState('');
  const { busy, error, run } = useAction();

  async function copy() {
    const chosen = others.find(({ id }) => String(id) === target);
    if (!chosen) return;
    const title = t('permissions.copyTitle');
    const message = t('permissions.copyConfirm', { source: source.name, target: chosen.name });
    if (!(await askConfirm({ title, message, confirmLabel: t('common.replace'), danger: true, signal }))) return;
    if (await run(() => onCopy(chosen.id))) onClose();
  }

  return (
    <Modal
      title={t('permissions.copyTitle')}
      onClose={() => !busy && onClose()}
      onSubmit={copy}
      footer={<FormButtons label={t('common.copy')} busy={busy} ready={target !== ''} onCancel={onClose} />}
    >
      <Notice kind="error">{error}</Notice>
      <Select
        label={`${source.name} → ${t('permissions.targetGroup')}`}
        disabled={busy}
        value={target}
        options={[
          { value: '', label: '—', disabled: true },
          ...others.map(({ id, name }) => ({ value: String(id), label: `${name} (#${id})` })),
        ]}
        onChange={setTarget}
      />
    </Modal>
  );
}
