import { useState } from 'react';
import type { Asked, PermissionGroupInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { Select } from '../../ui';
import { askConfirm } from '../../ui/confirm';
import { ActionDialog } from '../shared/ActionDialog';

interface Props {
  source: PermissionGroupInfo;
  groups: PermissionGroupInfo[];
  /** Ends the question whether to go on. */
  signal: AbortSignal;
  onClose(): void;
  onCopy(group: PermissionGroupInfo, asked: Asked): Promise<unknown>;
}

/** Gives another group the permissions of this one. */
export function CopyDialog({ source, groups, signal, onClose, onCopy }: Props) {
  const { t } = useI18n();
  const others = groups.filter(({ id }) => id !== source.id);
  // None at first: it loses the permissions that it has, and next to a new group mostly stands the administrators'.
  const [target, setTarget] = useState('');
  const chosen = others.find(({ id }) => String(id) === target);
  const title = t('permissions.copyTitle');

  async function copy(asked: Asked) {
    const message = t('permissions.copyConfirm', { source: source.name, target: chosen!.name });
    const isMeant = await askConfirm({ title, message, confirmLabel: t('common.replace'), danger: true, signal });
    return isMeant && onCopy(chosen!, asked);
  }

  return (
    <ActionDialog
      title={title}
      confirmLabel={t('common.copy')}
      ready={chosen !== undefined}
      failureText={title}
      written={`${source.name} → ${chosen?.name}`}
      act={copy}
      onClose={onClose}
    >
      <Select
        label={`${source.name} → ${t('permissions.targetGroup')}`}
        value={target}
        options={[
          { value: '', label: '—', disabled: true },
          ...others.map(({ id, name }) => ({ value: String(id), label: `${name} (#${id})` })),
        ]}
        onChange={setTarget}
      />
    </ActionDialog>
  );
}
