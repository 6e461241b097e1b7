import { cancelWindow } from '../../bridge';
import { t } from '../../i18n';
import { GROUP_IN_MAKING } from '../../store/told';
import { Field, FormButtons, Notice, Segmented, Select, TextField, WindowLayout } from '../../ui';
import { useServerPlace } from '../../window/connection';
import { useForm } from '../../window/drafts';
import { useOpening } from '../../window/route';
import { useConnectionLoader } from '../../window/use-loader';
import { tell } from '../../window/tell';
import { useSending } from '../../window/use-sending';
import { useRoomForForm, useWindow } from '../../window/use-window';

const TYPES = { normal: 1, template: 0, query: 2 } as const;
const EMPTY = { name: '', type: 'normal' as keyof typeof TYPES, template: '0' };

export default function GroupCreateWindow() {
  const target = useOpening().query.get('target') === 'channel' ? 'channel' : 'server';
  const place = useServerPlace(['group', target]);
  const [{ name, type, template }, setForm] = useForm(place, EMPTY);
  const groups = useConnectionLoader((call) => call('permissions:list-groups', { target, live: true }), [target]);
  const { call, connected, id } = groups.connection;
  const { busy, isSent, error, send } = useSending({ place, about: name });
  useWindow(t('permissionGroup.createTitle'));
  useRoomForForm(error || groups.error);

  const create = () =>
    send(async (asked) => {
      if (!name.trim()) throw new Error(t('permissionGroup.nameRequired'));
      const templateGroupId = Number(template);
      tell(GROUP_IN_MAKING, id);
      await call('permissions:create-group', {
        target,
        name: name.trim(),
        type: TYPES[type],
        ...(templateGroupId > 0 && {
          templateGroupId,
          seen: groups.data?.find(({ id }) => id === templateGroupId)?.name,
        }),
        ...asked,
      }).finally(() => tell(GROUP_IN_MAKING, null));
    });

  return (
    <WindowLayout
      onSubmit={create}
      footer={
        <FormButtons label={t('common.create')} busy={busy} isSent={isSent} ready={connected} onCancel={cancelWindow} />
      }
    >
      <p className="yorn-hint">
        {t(target === 'channel' ? 'permissionGroup.createHintChannel' : 'permissionGroup.createHintServer')}
      </p>
      <Notice kind="error">{error || groups.error}</Notice>
      <TextField
        autoFocus
        label={t('common.name')}
        disabled={busy}
        value={name}
        onChange={(name) => setForm({ name })}
      />
      <Field label={t('common.type')}>
        {() => (
          <Segmented
            label={t('common.type')}
            disabled={busy}
            value={type}
            onChange={(type) => setForm({ type })}
            options={(['normal', 'template', 'query'] as const).map((value) => ({
              value,
              label: t(`permissionGroup.type.${value}`),
            }))}
          />
        )}
      </Field>
      <Select
        mayGo
        label={t('permissionGroup.templateOptional')}
        hint={t('permissionGroup.templateHint')}
        disabled={busy}
        value={template}
        onChange={(template) => setForm({ template })}
        options={[
          { value: '0', label: t('permissionGroup.noTemplate') },
          ...(groups.data ?? []).map(({ id, name }) => ({ value: String(id), label: `${name} (#${id})` })),
        ]}
      />
    </WindowLayout>
  );
}
