import { cancelWindow } from '../../bridge';
import { t } from '../../i18n';
import { positiveInteger } from '../../services/tree/nodes';
import { FormButtons, joined, Notice, TextField, WindowLayout } from '../../ui';
import { useServerPlace, useWindowConnection } from '../../window/connection';
import { useForm } from '../../window/drafts';
import { useOpening } from '../../window/route';
import { useSending } from '../../window/use-sending';
import { useRoomForForm, useWindow } from '../../window/use-window';

export default function GroupRenameWindow() {
  const { query } = useOpening();
  const target = query.get('target') === 'channel' ? 'channel' : 'server';
  const groupId = positiveInteger(query.get('groupId') ?? undefined);
  const oldName = query.get('name') ?? '';
  const place = useServerPlace(['group', target, groupId]);
  const [name, setName] = useForm(place, oldName);
  const { call, connected } = useWindowConnection();
  const { busy, isSent, error, send } = useSending({ place, about: `${oldName} → ${name}` });
  useWindow(t('permissionGroup.renameTitle'));
  useRoomForForm(error);

  const rename = () =>
    send(async (asked) => {
      if (!name.trim()) throw new Error(t('permissionGroup.nameRequired'));
      if (!groupId) throw new Error(t('permissionGroup.groupIdMissing'));
      const seen = oldName || undefined;
      await call('permissions:rename-group', { target, groupId, name: name.trim(), seen, ...asked });
    });

  return (
    <WindowLayout
      onSubmit={rename}
      footer={
        <FormButtons label={t('common.rename')} busy={busy} isSent={isSent} ready={connected} onCancel={cancelWindow} />
      }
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
