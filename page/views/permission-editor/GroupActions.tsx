import { useState } from 'react';
import type { PermissionGroupInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { IconButton, Row } from '../../ui';
import { askConfirm } from '../../ui/confirm';
import { CopyDialog } from './CopyDialog';
import { neighbourOf } from './subjects';
import type { Subject } from './use-subject';

/** Makes groups, and renames, copies and deletes them. */
export function GroupActions({ of }: { of: Subject }) {
  const { t } = useI18n();
  const { group, groups, busy, run, setSelection, noteLeft } = of;
  const target = of.target!;
  const [copied, setCopied] = useState<PermissionGroupInfo>();
  const source = groups.data?.find(({ id }) => id === copied?.id);
  const { call, left } = groups.connection;

  async function remove({ id, name }: PermissionGroupInfo) {
    const title = t('permissions.deleteGroupTitle');
    const message = t('permissions.deleteGroupConfirm', { name });
    const next = neighbourOf(group!, groups.data!)?.id;
    if (!(await askConfirm({ title, message, confirmLabel: t('common.delete'), danger: true, signal: left }))) return;
    if (await run(() => call('permissions:delete-group', { target, groupId: id, seen: name })))
      setSelection((old) => (old.groupId === id ? { groupId: next } : old));
  }

  return (
    <>
      <Row className="permission-group-actions">
        <IconButton
          icon="plus"
          label={t('permissions.addGroupTitle')}
          disabled={busy}
          onClick={() => {
            noteLeft();
            return run(() => call('app:open-permission-group-create-window', { target }));
          }}
        />
        <IconButton
          icon="edit"
          label={t('permissions.renameGroupTitle')}
          disabled={busy || !group}
          onClick={() => {
            noteLeft();
            const { id: groupId, name } = group!;
            return run(() => call('app:open-permission-group-rename-window', { target, groupId, name }));
          }}
        />
        <IconButton
          icon="copy"
          label={t('permissions.copyPermissionsTitle')}
          disabled={busy || !group || groups.data!.length < 2}
          onClick={() => setCopied(group)}
        />
        <IconButton
          icon="trash"
          label={t('permissions.deleteGroupTitle')}
          disabled={busy || !group}
          onClick={() => remove(group!)}
        />
      </Row>
      {source && (
        <CopyDialog
          source={source}
          groups={groups.data!}
          signal={left}
          onClose={() => setCopied(undefined)}
          onCopy={({ id: targetGroupId, name: seen }, asked) =>
            call('permissions:copy-values', {
              ...{ target, sourceGroupId: source.id, sourceSeen: source.name, targetGroupId, seen },
              ...asked,
            })
          }
        />
      )}
    </>
  );
}
