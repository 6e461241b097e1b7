import './query-logins.css';
import { useEffect, useState } from 'react';
import { closeWindow } from '../../bridge';
import { isEmptyResultError } from '../../bridge/errors';
import type { CreateQueryResponse, QueryEntry } from '../../contract';
import { t } from '../../i18n';
import { Badge, Button, buttonColumn, type Column, CopyButton, IconButton, LineIcon, Row, TwoLines } from '../../ui';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { ServerTable } from '../shared/ServerTable';
import { Credentials, NewLogin } from './NewLogin';

const stays = () => {};

export default function QueryLoginsWindow() {
  const logins = useConnectionLoader(
    (call) =>
      call('connection:list-queries').catch((error) => {
        if (isEmptyResultError(error)) return [];
        throw error;
      }),
    [],
    { emptiesOnFailure: true },
  );
  const { call, id: connectionId, visit, tab } = logins.connection;
  const action = useAction('', { holdsWindow: true });
  const [creates, setCreates] = useState(false);
  /** Whichever server the window shows since. */
  const [created, setCreated] = useState<{ credentials: CreateQueryResponse; server: string; visit: string }>();
  const [asksFor, setAsksFor] = useState<string>();
  useEffect(() => {
    setCreates(false);
    setAsksFor(undefined);
  }, [visit]);
  const title = created?.visit === visit ? 'credentialsTitle' : creates ? 'createTitle' : 'title';
  // The password is shown only once, so Escape leaves it there.
  useWindow(t(`queryManage.${title}`), creates || created ? stays : closeWindow);

  async function remove(username: string) {
    await action.run(() => call('connection:delete-query', { username }));
    setAsksFor(undefined);
    await logins.reload();
  }

  const columns: Column<QueryEntry>[] = [
    {
      id: 'login',
      label: t('queryManage.username'),
      value: ({ username }) => username,
      cell: ({ username, uniqueId }) => <TwoLines name={username}>{uniqueId}</TwoLines>,
    },
    buttonColumn(
      'copy',
      t('common.copy'),
      ({ uniqueId }) => uniqueId && <CopyButton label={t('queryManage.copyUniqueId')} text={uniqueId} />,
    ),
    {
      id: 'server',
      label: t('infoPanel.server'),
      labelUnseen: true,
      width: '76px',
      extra: true,
      cell: ({ boundedServer = 0 }) =>
        boundedServer > 0 && <Badge>{t('queryManage.server', { id: boundedServer })}</Badge>,
    },
    {
      id: 'delete',
      label: t('common.delete'),
      labelUnseen: true,
      width: asksFor ? '270px' : '28px',
      atEnd: true,
      cell: ({ username }) =>
        asksFor === username ? (
          <span className="query-login-question">
            {t('queryManage.deleteConfirm')}
            <Button autoFocus disabled={action.busy} onClick={() => setAsksFor(undefined)}>
              {t('common.cancel')}
            </Button>
            <Button variant="danger" disabled={action.busy} onClick={() => remove(username)}>
              {action.busy ? t('common.loading') : t('common.delete')}
            </Button>
          </span>
        ) : (
          <IconButton
            icon="trash"
            label={t('common.delete')}
            disabled={action.busy}
            onClick={() => setAsksFor(username)}
          />
        ),
    },
  ];

  const data = logins.data ?? [];
  return (
    <ServerTable
      of={logins}
      rows={data}
      searchLabel={t('queryManage.search')}
      textsOf={({ username, uniqueId }) => [username, uniqueId]}
      action={action}
      toolbar={
        <Button disabled={!connectionId || creates || Boolean(created)} onClick={() => setCreates(true)}>
          <LineIcon name="plus" /> {t('queryManage.newLogin')}
        </Button>
      }
      detail={
        created ? (
          <Credentials of={created.credentials} server={created.server} onDone={() => setCreated(undefined)} />
        ) : creates ? (
          <NewLogin
            create={(username, asked) => call('connection:create-query', { username, ...asked })}
            onCancel={() => setCreates(false)}
            onCreated={(credentials) => {
              setCreated({ credentials, server: tab?.label ?? '', visit });
              setCreates(false);
              void logins.reload();
            }}
          />
        ) : (
          <>
            <Row>
              <LineIcon name="key" size={18} />
              <h2>{t('queryManage.introTitle')}</h2>
            </Row>
            <span className="yorn-hint">{t('queryManage.intro')}</span>
          </>
        )
      }
      summary={() => (data.length === 1 ? t('queryManage.countOne') : t('queryManage.count', { count: data.length }))}
      failed={t('queryManage.loadFailed')}
      empty={t('queryManage.empty')}
      emptyHint={t('queryManage.emptyHint')}
      noMatch={t('queryManage.noMatch')}
      label={t('queryManage.title')}
      columns={columns}
      rowHeight={46}
      idOf={({ username }) => username}
      sortedBy={{ column: 'login', descending: false }}
    />
  );
}
