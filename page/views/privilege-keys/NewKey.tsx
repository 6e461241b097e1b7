import { type MutableRefObject, useState } from 'react';
import type { PermissionGroupInfo } from '../../contract';
import { t } from '../../i18n';
import { isNormalGroup } from '../../services/permissions/groups';
import { Button, Facts, Form, FormButtons, Notice, Row, Select, TextField } from '../../ui';
import { type ConnectionCall, useServerPlace } from '../../window/connection';
import { giveUp, useForm } from '../../window/drafts';
import { useAction } from '../../window/use-action';

interface Props {
  call: ConnectionCall;
  groups: PermissionGroupInfo[];
  /** The group that shows at first: the last one that got a key. It stays, whichever comes first later. */
  last: MutableRefObject<number | undefined>;
  onCreated(): unknown;
  onClose(): void;
}

export function NewKey({ call, groups, last, onCreated, onClose }: Props) {
  last.current ??= (groups.find(isNormalGroup) ?? groups.at(0))?.id;
  const place = useServerPlace(['privilege-key']);
  const [{ groupId, description }, setForm] = useForm(place, { groupId: last.current ?? 0, description: '' });
  const { busy, isSent, error, run, takeBack, leave } = useAction('', {
    holdsWindow: true,
    about: description,
    place,
  });
  const [created, setCreated] = useState<{ token: string; group: string }>();

  async function submit() {
    const done = await run(async (asked) => {
      if (!groupId) throw new Error(t('privilegeKey.selectGroup'));
      const wanted = { type: 0, groupId, channelId: 0, description: description.trim(), ...asked };
      const { token } = await call('connection:create-privilege-key', wanted);
      last.current = groupId;
      setCreated({ token, group: groups.find(({ id }) => id === groupId)?.name ?? `#${groupId}` });
    });
    if (done) await onCreated();
  }

  async function cancel() {
    if (!(await takeBack())) return;
    giveUp();
    await leave(onClose);
  }

  if (created)
    return (
      <>
        <h2>{t('privilegeKey.createdTitle')}</h2>
        <Facts
          facts={[
            { label: t('privilegeKey.serverGroup'), value: created.group },
            { label: t('privilegeKey.field'), value: created.token, code: true, copy: created.token },
          ]}
        />
        <span className="yorn-hint">{t('privilegeKey.createdHint')}</span>
        <Row>
          <Button onClick={onClose}>{t('common.close')}</Button>
          <Button variant="primary" onClick={() => setCreated(undefined)}>
            {t('privilegeKey.createAnother')}
          </Button>
        </Row>
      </>
    );

  return (
    <Form className="yorn-stack" onSubmit={submit} onCancel={cancel}>
      <h2>{t('privilegeKey.addTitle')}</h2>
      <Select
        autoFocus
        mayGo
        label={t('privilegeKey.serverGroup')}
        disabled={busy}
        options={
          groups.length > 0
            ? groups.map(({ id, name }) => ({ value: String(id), label: name }))
            : [{ value: '', label: t('privilegeKey.noGroups') }]
        }
        value={String(groupId || '')}
        onChange={(id) => setForm({ groupId: Number(id) })}
      />
      <TextField
        label={t('privilegeKey.description')}
        placeholder={t('privilegeKey.descriptionPlaceholder')}
        maxLength={255}
        disabled={busy}
        value={description}
        onChange={(description) => setForm({ description })}
      />
      <Notice kind="error">{error}</Notice>
      <Row>
        <FormButtons label={t('privilegeKey.create')} busy={busy} isSent={isSent} onCancel={cancel} />
      </Row>
    </Form>
  );
}
