import './client-db.css';
import { useState } from 'react';
import { closeWindow } from '../../bridge';
import type { ClientDbEntry } from '../../contract';
import { t } from '../../i18n';
import * as ui from '../../ui';
import { useWindow } from '../../window/use-window';
import { ClientDetail } from './ClientDetail';
import { agoText } from './ago';
import { type Query, useClientDb } from './use-client-db';

/** As many as the back end lists; it fetches them in pages. */
const MOST_LISTED = 2000;
/** Of a search it gives only so many. */
const MOST_FOUND = 50;

function columnsWith(isOnline: (row: ClientDbEntry) => boolean): ui.Column<ClientDbEntry>[] {
  return [
    {
      id: 'nickname',
      label: t('clientDb.columnClient'),
      width: 'minmax(0, 3fr)',
      value: ({ nickname, uniqueId }) => nickname || uniqueId,
      cell: (row) => (
        <span className="client-db-name yorn-row">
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
        <span title={ui.formatDate(row.lastConnected)}>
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
}

export default function ClientDbWindow() {
  useWindow(t('clientDb.title'));
  const [by, setBy] = useState<'nickname' | 'uniqueId'>('nickname');
  const [typed, setTyped] = useState('');
  const [query, setQuery] = useState<Query>();
  const { clients, rows, isOnline, selected, select, action, ban, remove, openPermissions } = useClientDb(query);

  function search() {
    const text = typed.trim();
    setQuery(text ? { text, byUniqueId: by === 'uniqueId' } : undefined);
  }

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
          <ui.IconButton
            icon="refresh"
            label={t('common.refresh')}
            disabled={clients.loading}
            onClick={clients.reload}
          />
        </ui.Form>
      }
      notice={
        <>
          <ui.Notice kind="error" onDismiss={() => action.setError('')}>
            {action.error}
          </ui.Notice>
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
          columns={columnsWith(isOnline)}
          rows={rows}
          rowHeight={44}
          idOf={({ clientDatabaseId }) => clientDatabaseId}
          selection={selected ? [selected.clientDatabaseId] : []}
          onSelect={([id]) => select(id)}
          sortedBy={{ column: 'lastConnected', descending: true }}
        />
      </ui.ListState>
    </ui.TableWindow>
  );
}
