import './server-list.css';
import { useMemo, useState } from 'react';
import { closeWindow, orvaneInvoke, orvaneSend } from '../../bridge';
import type { WeblistServer } from '../../contract';
import { t } from '../../i18n';
import { ADDRESSES } from '../../lib/build';
import { useMainStore, useStartedStore } from '../../store';
import * as ui from '../../ui';
import { useAction } from '../../window/use-action';
import { useLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { Monogram } from '../shared/Monogram';
import { connectTo } from './connect';
import {
  activeFilters,
  addressOf,
  ANY_SERVER,
  type Filter,
  fillOf,
  isFull,
  MATCHES,
  monogramOf,
  passes,
} from './filter';
import { FilterPanel } from './FilterPanel';

function useColumns(onJoin: (server: WeblistServer) => void, busy: boolean): ui.Column<WeblistServer>[] {
  return [
    {
      id: 'name',
      label: t('serverList.columnName'),
      width: 'minmax(0, 3fr)',
      value: ({ name }) => name,
      cell: (server) => (
        <span className="server-list-name yorn-row">
          <Monogram letters={monogramOf(server.name)} />
          <ui.TwoLines name={server.name}>{addressOf(server)}</ui.TwoLines>
        </span>
      ),
    },
    {
      id: 'address',
      label: t('serverList.columnAddress'),
      width: 'minmax(0, 1.4fr)',
      extra: true,
      value: addressOf,
    },
    {
      id: 'clients',
      label: t('serverList.players'),
      width: '110px',
      descendsFirst: true,
      value: ({ clients_online: users }) => users,
      cell: (server) => (
        <span className={ui.classes('server-list-fill', isFull(server) && 'is-full')}>
          {server.clients_online} / {server.max_clients}
          <i style={{ width: `${fillOf(server)}%` }} />
        </span>
      ),
    },
    {
      id: 'password',
      label: t('serverList.columnPassword'),
      width: '90px',
      extra: true,
      descendsFirst: true,
      value: ({ has_password: has }) => Number(Boolean(has)),
      cell: ({ has_password: has }) => has && <ui.LineIcon name="key" />,
    },
    {
      id: 'channels',
      label: t('serverList.columnCreateChannels'),
      width: '110px',
      extra: true,
      descendsFirst: true,
      value: ({ can_create_channels: can }) => Number(Boolean(can)),
      cell: ({ can_create_channels: can }) => can && <ui.LineIcon name="check" />,
    },
    {
      id: 'join',
      label: t('serverList.join'),
      labelUnseen: true,
      width: '96px',
      cell: (server) => (
        <ui.Button tabIndex={-1} disabled={busy} onClick={() => onJoin(server)}>
          {t('serverList.join')}
        </ui.Button>
      ),
    },
  ];
}

export default function ServerListWindow() {
  useWindow(t('serverList.windowTitle'));
  const list = useLoader(
    async () => {
      const { servers, generated_at: seconds } = await orvaneInvoke('weblist:list-servers');
      return { servers: servers ?? [], time: seconds ? seconds * 1000 : Date.now() };
    },
    [],
    { emptiesOnFailure: true },
  );
  const [edited, setEdited] = useState(ANY_SERVER);
  const [applied, setApplied] = useState(ANY_SERVER);
  const [showsFilters, setShowsFilters] = useState(false);
  const [selected, select] = useState<string>();
  const { busy: joining, error, run, setError } = useAction();
  // Another attempt has to end first, whichever window began it.
  useStartedStore();
  const busy = useMainStore((store) => store.connectionState === 'connecting') || joining;

  const servers = list.data?.servers ?? [];
  const shown = useMemo(() => servers.filter((server) => passes(server, applied)), [list.data, applied]);
  const chosen = shown.find((server) => addressOf(server) === selected);
  const changeBoth = (change: Partial<Filter>) => {
    setEdited({ ...edited, ...change });
    setApplied({ ...applied, ...change });
  };

  async function join(server: WeblistServer) {
    if (!busy && (await run(() => connectTo(server)))) await closeWindow();
  }

  const columns = useColumns(join, busy);
  const time = ui.formatDate(list.data?.time, 'timeToTheSecond');
  const counts = { shown: shown.length, total: servers.length };
  const filters = activeFilters(applied);
  return (
    <ui.TableWindow
      toolbar={
        <>
          <ui.SearchField
            label={t('serverList.search')}
            value={edited.nameQuery}
            onChange={(nameQuery) => changeBoth({ nameQuery })}
          />
          <ui.Segmented
            label={t('serverList.search')}
            value={edited.nameMatch}
            onChange={(nameMatch) => changeBoth({ nameMatch })}
            options={MATCHES.map((value) => ({ value, label: t(`serverList.match.${value}`) }))}
          />
          <ui.Checkbox
            label={t('serverList.hideEmpty')}
            checked={edited.hideEmpty}
            onChange={(hideEmpty) => changeBoth({ hideEmpty })}
          />
          <ui.Checkbox
            label={t('serverList.hideFull')}
            checked={edited.hideFull}
            onChange={(hideFull) => changeBoth({ hideFull })}
          />
          <ui.Button aria-expanded={showsFilters} onClick={() => setShowsFilters(!showsFilters)}>
            {t('serverList.filters')} {filters > 0 && <ui.Badge kind="accent">{filters}</ui.Badge>}
          </ui.Button>
          <ui.IconButton
            icon="refresh"
            label={t('common.refresh')}
            disabled={list.loading || joining}
            onClick={list.reload}
          />
        </>
      }
      notice={
        <ui.Notice kind="error" onDismiss={() => setError('')}>
          {error}
        </ui.Notice>
      }
      detail={
        showsFilters && (
          <FilterPanel
            filter={edited}
            changed={JSON.stringify(edited) !== JSON.stringify(applied)}
            onChange={(change) => setEdited({ ...edited, ...change })}
            onApply={() => setApplied(edited)}
            onReset={() => {
              setEdited(ANY_SERVER);
              setApplied(ANY_SERVER);
            }}
          />
        )
      }
      footer={
        <>
          <span className="yorn-hint">
            {list.loading ? t('serverList.updating') : t('serverList.status', { ...counts, time })}
          </span>
          <ui.Spacer />
          <ui.Button onClick={() => orvaneSend('app:open-external', ADDRESSES.website)}>FAQ</ui.Button>
          <ui.Button disabled={joining} onClick={closeWindow}>
            {t('common.close')}
          </ui.Button>
          <ui.Button variant="primary" disabled={!chosen || busy} onClick={() => chosen && join(chosen)}>
            {busy ? t('serverList.connecting') : t('serverList.connect')}
          </ui.Button>
        </>
      }
    >
      <ui.ListState
        of={list}
        count={servers.length}
        shown={shown.length}
        failed={t('serverList.loadFailed')}
        empty={t('serverList.empty')}
        noMatch={t('serverList.empty')}
      >
        <ui.Table
          label={t('serverList.windowTitle')}
          // The filters take the room of what they filter by.
          columns={showsFilters ? columns.filter(({ extra }) => !extra) : columns}
          rows={shown}
          rowHeight={48}
          idOf={addressOf}
          sortedBy={{ column: 'clients', descending: true }}
          selection={selected ? [selected] : []}
          onSelect={([address]) => select(address)}
          onOpen={join}
        />
      </ui.ListState>
    </ui.TableWindow>
  );
}
