import './client-db.css';
import { useEffect, useMemo, useState } from 'react';
import { closeWindow } from '../../bridge';
import type { ClientDbEntry } from '../../contract';
import { useI18n } from '../../i18n';
import { exactNamePattern } from '../../lib/patterns';
import { clientNodes, ownNode, uniqueIdOf } from '../../services/tree/nodes';
import * as ui from '../../ui';
import { askConfirm } from '../../ui/confirm';
import { openDialog } from '../../window/dialogs';
import { useAction } from '../../window/use-action';
import { useCompleted } from '../../window/use-completed';
import { useConnectionLoader } from '../../window/use-loader';
import { useDocumentTitle, useEscapeClosesWindow } from '../../window/use-window';
import { ClientDetail } from './ClientDetail';
import { agoText } from './ago';

/** As many as the back end lists; it fetches them in pages. */
const MOST_LISTED = 2000;
/** Of a search it gives only so many. */
const MOST_FOUND = 50;

interface Query {
  text: string;
  byUniqueId: boolean;
}

/** "%" stands for any text. Without it, servers find only those who are called just that. */
const patternOf = ({ text, byUniqueId }: Query) => (byUniqueId || text.includes('%') ? text : `%${text}%`);

export default function ClientDbWindow() {
  const { t } = useI18n();
  useEscapeClosesWindow();
  useDocumentTitle(t('clientDb.title'));
  const [by, setBy] = useState<'nickname' | 'uniqueId'>('nickname');
  const [typed, setTyped] = useState('');
  const [query, setQuery] = useState<Query>();
  const [selectedId, select] = useState<number>();
  const action = useAction('', { holdsWindow: true });

  const clients = useConnectionLoader(
    (call) =>
      query
        ? call('connection:find-client-db', { pattern: patternOf(query), byUniqueId: query.byUniqueId })
        : call('connection:list-client-db', {}),
    [query],
    { emptiesOnFailure: true },
  );
  const { call, visit, left } = clients.connection;
  const { data: tree } = useConnectionLoader((call) => call('connection:get-tree'));
  useEffect(() => select(undefined), [visit, query]);

  const known = useCompleted(clients.data, ({ clientDatabaseId }) =>
    call('connection:get-client-db-info', { clientDatabaseId }),
  );
  const rows = useMemo(
    () => [...new Map(known.toReversed().map((row) => [row.clientDatabaseId, row])).values()].reverse(),
    [known],
  );
  const online = useMemo(() => new Set(clientNodes(tree ?? []).map(uniqueIdOf)), [tree]);
  const isOnline = ({ uniqueId }: ClientDbEntry) => uniqueId !== '' && online.has(uniqueId);
  const selected = rows.find(({ clientDatabaseId }) => clientDatabaseId === selectedId);

  function search() {
    const text = typed.trim();
    setQuery(text ? { text, byUniqueId: by === 'uniqueId' } : undefined);
  }

  async function ban({ uniqueId, nickname }: ClientDbEntry) {
    const isSelf = uniqueId !== '' && uniqueId === uniqueIdOf(ownNode(tree ?? []));
    const title = t('moderation.ownBanTitle');
    if (isSelf && !(await askConfirm({ title, message: t('moderation.ownBan'), danger: true, signal: left }))) return;
    const whom = uniqueId ? { uid: uniqueId } : { name: exactNamePattern(nickname) };
    if (await action.run(() => call('connection:add-ban', { ...whom, reason: '', durationSeconds: 0 })))
      await openDialog('ban-list');
  }

  async function remove({ clientDatabaseId, nickname, uniqueId }: ClientDbEntry) {
    const message = t('clientDb.deleteConfirm', { name: nickname || uniqueId || clientDatabaseId });
    const confirmLabel = t('common.delete');
    if (!(await askConfirm({ title: t('clientDb.delete'), message, confirmLabel, danger: true, signal: left }))) return;
    await action.run(() => call('connection:delete-client-db', { clientDatabaseId }));
    await clients.reload();
  }

  const openPermissions = ({ clientDatabaseId }: ClientDbEntry) =>
    action.run(() => call('app:open-permission-editor-window', { tab: 'client', clientDatabaseId }));

  const columns: ui.Column<ClientDbEntry>[] = [
    {
      id: 'nickname',
      label: t('clientDb.columnClient'),
      width: 'minmax(0, 3fr)',
      value: ({ nickname, uniqueId }) => nickname || uniqueId,
      cell: (row) => (
        <span className="client-db-name">
          <span className={ui.classes('client-db-dot', isOnline(row) && 'is-online')} />
          <ui.TwoLines name={row.nickname || '—'}>{row.uniqueId || '—'}</ui.TwoLines>
        </span>
      ),
    },
    {
      id: 'lastConnected',
      label: t('clientDb.lastConnected'),
      width: 'minmax(144px, 1.4fr)',
      value: ({ lastConnected }) => lastConnected,
      cell: (row) => (
        <span title={ui.formatDate(ui.toMilliseconds(row.lastConnected))}>
          {isOnline(row) ? t('clientDb.online') : agoText(row.lastConnected)}
        </span>
      ),
    },
    {
      id: 'connections',
      label: t('clientDb.connections'),
      width: '100px',
      atEnd: true,
      extra: true,
      value: ({ totalConnections }) => totalConnections,
      cell: ({ totalConnections }) => ui.formatCount(totalConnections),
    },
    {
      id: 'id',
      label: t('clientDb.dbId'),
      width: '64px',
      atEnd: true,
      extra: true,
      value: ({ clientDatabaseId }) => clientDatabaseId,
    },
  ];

  const counted =
    rows.length === 1 ? t('clientDb.countOne') : t('clientDb.count', { count: ui.formatCount(rows.length) });
  return (
    <ui.TableWindow
      toolbar={
        <ui.Form className="yorn-toolbar client-db-search" onSubmit={search}>
          <ui.Segmented
            label={t('clientDb.searchBy')}
            options={[
              { value: 'nickname', label: t('clientDb.nickname') },
              { value: 'uniqueId', label: t('clientDb.uniqueId') },
            ]}
            value={by}
            onChange={setBy}
          />
          <ui.SearchField
            submits
            label={t(by === 'nickname' ? 'clientDb.nicknamePlaceholder' : 'clientDb.uniqueIdPlaceholder')}
            value={typed}
            onChange={setTyped}
          />
          <ui.Button type="submit">{t('clientDb.search')}</ui.Button>
          <ui.IconButton label={t('common.refresh')} disabled={clients.loading} onClick={clients.reload}>
            <ui.LineIcon name="refresh" />
          </ui.IconButton>
        </ui.Form>
      }
      notice={
        <>
          {action.error && (
            <ui.Notice kind="error" onDismiss={() => action.setError('')}>
              {action.error}
            </ui.Notice>
          )}
          {query && (
            <ui.Row>
              {clients.data && (
                <span className="yorn-hint">
                  {t('clientDb.results', {
                    count: rows.length < MOST_FOUND ? rows.length : `${MOST_FOUND}+`,
                    query: query.text,
                  })}
                </span>
              )}
              <ui.Button
                onClick={() => {
                  setTyped('');
                  setQuery(undefined);
                }}
              >
                {t('clientDb.resetSearch')}
              </ui.Button>
            </ui.Row>
          )}
        </>
      }
      detail={
        selected ? (
          <ClientDetail
            client={selected}
            online={isOnline(selected)}
            busy={action.busy}
            onBan={() => ban(selected)}
            onDelete={() => remove(selected)}
            onPermissions={() => openPermissions(selected)}
          />
        ) : (
          <ui.EmptyState title={t('clientDb.noneSelected')}>{t('clientDb.noneSelectedHint')}</ui.EmptyState>
        )
      }
      footer={
        <>
          <span className="yorn-hint">
            {clients.data && counted}
            {!query &&
              rows.length >= MOST_LISTED &&
              ` · ${t('clientDb.atMost', { count: ui.formatCount(rows.length) })}`}
          </span>
          <ui.Spacer />
          <ui.Button disabled={action.busy} onClick={closeWindow}>
            {t('common.close')}
          </ui.Button>
        </>
      }
    >
      <ui.ListState
        of={clients}
        count={rows.length}
        failed={t('clientDb.loadFailed')}
        empty={
          <>
            <strong>{t('clientDb.empty')}</strong>
            {query && t('clientDb.emptyHint')}
          </>
        }
      >
        <ui.Table
          label={t('clientDb.title')}
          columns={columns}
          rows={rows}
          rowHeight={44}
          idOf={({ clientDatabaseId }) => clientDatabaseId}
          selection={selectedId === undefined ? [] : [selectedId]}
          onSelect={([id]) => select(id)}
          sortedBy={{ column: 'lastConnected', descending: true }}
        />
      </ui.ListState>
    </ui.TableWindow>
  );
}
