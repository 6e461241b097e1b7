import { closeWindow } from '../../bridge';
import { t } from '../../i18n';
import { positiveInteger } from '../../services/tree/nodes';
import { FormButtons, joined, Notice, TextField, WindowLayout } from '../../ui';
import { useServerForm, useWindowConnection } from '../../window/connection';
import { useOpening } from '../../window/route';
import { useSending } from '../../window/use-sending';
import { useRoomForForm, useWindow } from '../../window/use-window';

export default function GroupRenameWindow() {
  const { query } = useOpening();
  const target = query.get('target') === 'channel' ? 'channel' : 'server';
  const groupId = positiveInteger(query.get('groupId') ?? undefined);
  const oldName = query.get('name') ?? '';
  const [name, setName] = useServerForm(['group', target, groupId], oldName);
  const { call, connected } = useWindowConnection();
  const { busy, error, send } = useSending(() => setName(oldName));
  useWindow(t('permissionGroup.renameTitle'));
  useRoomForForm(error);

  const rename = () =>
    send(async () => {
      if (!name.trim()) throw new Error(t('permissionGroup.nameRequired'));
      if (!groupId) throw new Error(t('permissionGroup.groupIdMissing'));
      await call('permissions:rename-group', { target, groupId, name: name.trim(), seen: oldName || undefined });
    });

  return (
    <WindowLayout
      onSubmit={rename}
      footer={<FormButtons label={t('common.rename')} busy={busy} ready={connected} onCancel={closeWindow} />}
    >
      <p className="yorn-hint">{joined(oldName, groupId && `#${groupId}`)}</p>
      <Notice kind="error">{error}</Notice>
      <TextField
        autoFocus
        label={t('permissionGroup.newName')}
        disabled={busy}
        value={name}
        onFocus={({ target }) => target.select()}
        onChange={setName}
      />
    </WindowLayout>
  );
}
