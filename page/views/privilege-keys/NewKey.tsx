import { useState } from 'react';
import type { PermissionGroupInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { isNormalGroup } from '../../services/permissions/groups';
import { Button, Facts, Form, FormButtons, Notice, Row, Select, TextField } from '../../ui';
import { type ConnectionCall, useServerDraft } from '../../window/connection';
import { useAction } from '../../window/use-action';

interface Props {
  call: ConnectionCall;
  groups: PermissionGroupInfo[];
  onCreated(): unknown;
  onClose(): void;
}

export function NewKey({ call, groups, onCreated, onClose }: Props) {
  const { t } = useI18n();
  const { busy, error, run } = useAction('', { holdsWindow: true });
  const [chosen, choose] = useState<number>();
  const [description, setDescription] = useServerDraft<string>(['privilege-key'], '');
  const [created, setCreated] = useState('');
  const groupId = chosen ?? (groups.find(isNormalGroup) ?? groups.at(0))?.id;

  async function submit() {
    const done = await run(async () => {
      if (!groupId) throw new Error(t('privilegeKey.selectGroup'));
      const wanted = { type: 0, groupId, channelId: 0, description: description.trim() };
      setCreated((await call('connection:create-privilege-key', wanted)).token);
    });
    if (!done) return;
    setDescription('');
    await onCreated();
  }

  if (created)
    return (
      <>
        <h2>{t('privilegeKey.createdTitle')}</h2>
        <Facts facts={[{ label: t('privilegeKey.field'), value: created, code: true, copy: created }]} />
        <span className="yorn-hint">{t('privilegeKey.createdHint')}</span>
        <Row>
          <Button onClick={onClose}>{t('common.close')}</Button>
          <Button variant="primary" onClick={() => setCreated('')}>
            {t('privilegeKey.createAnother')}
          </Button>
        </Row>
      </>
    );

  return (
    <Form className="yorn-stack" onSubmit={submit} onCancel={() => busy || onClose()}>
      <h2>{t('privilegeKey.addTitle')}</h2>
      <Select
        autoFocus
        label={t('privilegeKey.serverGroup')}
        disabled={busy}
        options={
          groups.length > 0
            ? groups.map(({ id, name }) => ({ value: String(id), label: name }))
            : [{ value: '', label: t('privilegeKey.noGroups') }]
        }
        value={String(groupId ?? '')}
        onChange={(id) => choose(Number(id))}
      />
      <TextField
        label={t('privilegeKey.description')}
        placeholder={t('privilegeKey.descriptionPlaceholder')}
        maxLength={255}
        disabled={busy}
        value={description}
        onChange={setDescription}
      />
      <Notice kind="error">{error}</Notice>
      <Row>
        <FormButtons label={t('privilegeKey.create')} busy={busy} onCancel={onClose} />
      </Row>
    </Form>
  );
}
