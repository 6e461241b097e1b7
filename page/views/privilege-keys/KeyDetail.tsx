import { useState } from 'react';
import type { PermissionGroupInfo, PrivilegeKeyAction, PrivilegeKeyEntry } from '../../contract';
import { t } from '../../i18n';
import { Button, Facts, Form, formatDate, Notice, RemoveButton, Row, TextField } from '../../ui';
import { useServerPlace } from '../../window/connection';
import { sendFrom, useForm } from '../../window/drafts';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { loggedCopy } from '../shared/copied';

/** Servers may have newer ones. */
const KNOWN_ACTIONS = [1, 2, 3, 4];

interface Props {
  entry: PrivilegeKeyEntry;
  group: string;
  kind: string;
  serverGroups: PermissionGroupInfo[];
  busy: boolean;
  onChanged(): Promise<void>;
  onDelete(): void;
}

export function KeyDetail({ entry, group, kind, serverGroups, busy, onChanged, onDelete }: Props) {
  const { token, description, created } = entry;
  // The whole key is a secret.
  const place = useServerPlace(['privilege-key', token.slice(0, 8)]);
  const [typed, setTyped] = useForm(place, description);
  const [asks, setAsks] = useState(false);
  const action = useAction('', { holdsWindow: true });
  const actions = useConnectionLoader((call) => call('connection:get-privilege-key-actions', { token }), [token]);
  const { call } = actions.connection;
  const disabled = busy || action.busy;

  const detailOf = ({ type, id1, id2, text }: PrivilegeKeyAction) => {
    const group = (type === 1 || type === 2) && serverGroups.find(({ id }) => id === id1)?.name;
    return group || id1 || id2 || text || '—';
  };

  async function save() {
    if (typed === description) return;
    const change = { token, description: typed, deleteActionIds: [] };
    const send = async () => {
      await call('connection:edit-privilege-key', change);
      await onChanged();
    };
    await action.run(() => sendFrom(place, send));
  }

  async function removeAction(actionId: number) {
    await action.run(() => call('connection:edit-privilege-key', { token, deleteActionIds: [actionId] }));
    await actions.reload();
  }

  return (
    <>
      <h2>{group}</h2>
      <Facts
        facts={[
          { label: t('privilegeKey.type'), value: kind },
          {
            label: t('privilegeKey.field'),
            value: token,
            code: true,
            copy: { text: token, ...loggedCopy(t('privilegeKey.field')) },
          },
          { label: t('privilegeKey.created'), value: formatDate(created) },
        ]}
      />
      <Form className="privilege-key-field yorn-row" onSubmit={save}>
        <TextField
          label={t('privilegeKey.description')}
          placeholder={t('privilegeKey.descriptionPlaceholder')}
          maxLength={255}
          disabled={action.busy}
          value={typed}
          onChange={setTyped}
        />
        <Button type="submit" disabled={disabled || typed === description}>
          {t('common.save')}
        </Button>
      </Form>
      <h3>{t('privilegeKey.actions')}</h3>
      {actions.loading && !actions.data && <span className="yorn-hint">{t('common.loading')}</span>}
      {actions.data?.length === 0 && <span className="yorn-hint">{t('privilegeKey.noActions')}</span>}
      {actions.data?.map((one) => (
        <Row key={one.actionId}>
          <span className="privilege-key-action">
            {KNOWN_ACTIONS.includes(one.type) ? t(`privilegeKey.actionType${one.type}`) : t('common.unknown')}:{' '}
            <strong>{detailOf(one)}</strong>
          </span>
          <RemoveButton label={t('common.delete')} disabled={disabled} onClick={() => removeAction(one.actionId)} />
        </Row>
      ))}
      <Notice kind="error">{action.error || actions.error}</Notice>
      <Row className="is-wrapping">
        {asks ? (
          <>
            <span>{t('privilegeKey.deleteConfirm')}</span>
            <Button autoFocus disabled={disabled} onClick={() => setAsks(false)}>
              {t('common.cancel')}
            </Button>
            <Button variant="danger" disabled={disabled} onClick={onDelete}>
              {t('common.remove')}
            </Button>
          </>
        ) : (
          <Button variant="danger" disabled={disabled} onClick={() => setAsks(true)}>
            {t('privilegeKey.deleteKey')}
          </Button>
        )}
      </Row>
    </>
  );
}
