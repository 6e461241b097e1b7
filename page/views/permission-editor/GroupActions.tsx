import { useState } from 'react';
import type { PermissionGroupInfo, PermissionGroupTarget } from '../../contract';
import { useI18n } from '../../i18n';
import { IconButton, Row } from '../../ui';
import { askConfirm } from '../../ui/confirm';
import type { useAction } from '../../window/use-action';
import type { useConnectionLoader } from '../../window/use-loader';
import { CopyDialog } from './CopyDialog';
import { neighbourOf } from './subjects';

interface Props {
  target: PermissionGroupTarget;
  /** The one that is shown. */
  group?: PermissionGroupInfo;
  groups: ReturnType<typeof useConnectionLoader<PermissionGroupInfo[]>>;
  busy: boolean;
  run: ReturnType<typeof useAction>['run'];
  /** With the one that is next to it. */
  onDeleted(id: number, next?: number): void;
}

/** Makes groups, and renames, copies and deletes them. */
export function GroupActions({ target, group, groups, busy, run, onDeleted }: Props) {
  const { t } = useI18n();
  const [copied, setCopied] = useState<PermissionGroupInfo>();
  const source = groups.data?.find(({ id }) => id === copied?.id);
  const { call, left } = groups.connection;

  async function remove({ id, name }: PermissionGroupInfo) {
    const title = t('permissions.deleteGroupTitle');
    const message = t('permissions.deleteGroupConfirm', { name });
    const next = neighbourOf(group!, groups.data!)?.id;
    if (!(await askConfirm({ title, message, confirmLabel: t('common.delete'), danger: true, signal: left }))) return;
    if (await run(() => call('permissions:delete-group', { target, groupId: id }))) onDeleted(id, next);
    await groups.reload();
  }

  return (
    <>
      <Row className="permission-group-actions">
        <IconButton
          icon="plus"
          label={t('permissions.addGroupTitle')}
          disabled={busy}
          onClick={() => run(() => call('app:open-permission-group-create-window', { target }))}
        />
        <IconButton
          icon="edit"
          label={t('permissions.renameGroupTitle')}
          disabled={busy || !group}
          onClick={() =>
            run(() =>
              call('app:open-permission-group-rename-window', { target, groupId: group!.id, name: group!.name }),
            )
          }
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
          onClose={() => setCopied(undefined)}
          onCopy={(targetGroupId) =>
            call('permissions:copy-values', { target, sourceGroupId: source.id, targetGroupId })
          }
        />
      )}
    </>
  );
}
