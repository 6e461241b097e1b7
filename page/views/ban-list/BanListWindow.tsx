import './ban-list.css';
import { useEffect, useMemo, useState } from 'react';
import type { BanEntry } from '../../contract';
import { t, useI18n } from '../../i18n';
import * as ui from '../../ui';
import { askConfirm } from '../../ui/confirm';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { ServerTable } from '../shared/ServerTable';
import { BanDetail } from './BanDetail';
import { BanFormPane } from './BanFormPane';
import { isOwnBan, RULES, targetOf, textsOf } from './bans';

function useColumns(): ui.Column<BanEntry>[] {
  const { t, locale } = useI18n();
  return useMemo(
    () => [
      { id: 'id', label: t('banList.columnId'), width: '36px', value: ({ banId }) => banId },
      {
        id: 'target',
        label: t('banList.yorn.columnTarget'),
        width: 'minmax(0, 3fr)',
        value: targetOf,
        cell: (ban) => (
          <ui.TwoLines name={targetOf(ban)}>
            {ui.joined(...RULES.map((rule) => ban[rule] && t(`banList.kind.${rule}`)))}
          </ui.TwoLines>
        ),
      },
      {
        id: 'reason',
        label: t('banList.columnReason'),
        width: 'minmax(0, 3fr)',
        extra: true,
        value: ({ reason }) => reason,
        ownDirection: true,
        cell: ({ reason }) => reason || '—',
      },
      {
        id: 'created',
        label: t('banList.columnCreated'),
        width: '124px',
        extra: true,
        value: ({ created }) => ui.toMilliseconds(created),
        cell: ({ created, invokerName }) => (
          <ui.TwoLines name={ui.formatDate(created, 'short')}>
            {invokerName ? t('banList.yorn.byInvoker', { name: invokerName }) : '—'}
          </ui.TwoLines>
        ),
      },
      {
        id: 'duration',
        label: t('banList.columnDuration'),
        width: '82px',
        value: ({ durationSeconds }) => durationSeconds || Infinity,
        cell: ({ durationSeconds }) =>
          durationSeconds ? (
            ui.formatDuration(durationSeconds)
          ) : (
            <ui.Badge kind="error">{t('banList.permanent')}</ui.Badge>
          ),
      },
    ],
    [t, locale],
  );
}

export default function BanListWindow() {
  useWindow(t('banList.title'));
  const columns = useColumns();

  const bans = useConnectionLoader((call) => call('connection:list-bans'), [], { emptiesOnFailure: true });
  const { call, visit, left } = bans.connection;
  const { data: tree = [] } = useConnectionLoader((call) => call('connection:get-tree'));
  const action = useAction('', { holdsWindow: true });
  const [whose, setWhose] = useState<'all' | 'mine'>('all');
  const [highlights, setHighlights] = useState(true);
  const [selectedId, select] = useState<number>();
  /** A new ban, or the one that is edited, also when somebody else lifts it meanwhile. */
  const [form, setForm] = useState<'add' | BanEntry>();

  // Another server's bans have the same numbers.
  useEffect(() => {
    select(undefined);
    setForm(undefined);
  }, [visit]);

  const all = useMemo(() => (bans.data ?? []).toSorted((one, other) => one.banId - other.banId), [bans.data]);
  const own = useMemo(() => new Set(all.filter((ban) => isOwnBan(ban, tree))), [all, tree]);
  const selected = all.find(({ banId }) => banId === selectedId);

  function choose(banId: number | undefined) {
    select(banId);
    if (form !== 'add' && banId !== selectedId) setForm(undefined);
  }

  async function unban({ banId, created }: BanEntry) {
    const message = t('banList.deleteConfirm', { id: banId });
    const label = t('banList.unban');
    if (!(await askConfirm({ title: label, message, confirmLabel: label, danger: true, signal: left }))) return;
    await action.run(() => call('connection:delete-ban', { banId, created }));
    await bans.reload();
  }

  const detail = form ? (
    <BanFormPane
      key={form === 'add' ? form : form.banId}
      ban={form === 'add' ? undefined : form}
      call={call}
      left={left}
      onClose={() => setForm(undefined)}
      onSaved={bans.reload}
    />
  ) : selected ? (
    <BanDetail
      ban={selected}
      isOwn={own.has(selected)}
      call={call}
      busy={action.busy}
      onEdit={() => setForm(selected)}
      onUnban={() => unban(selected)}
    />
  ) : (
    <ui.EmptyState title={t('banList.noneSelected')}>{t('banList.noneSelectedHint')}</ui.EmptyState>
  );

  return (
    <ServerTable
      of={bans}
      rows={all}
      passes={(ban) => whose === 'all' || own.has(ban)}
      searchLabel={t('banList.search')}
      textsOf={textsOf}
      action={action}
      toolbar={
        <ui.Segmented
          label={t('banList.title')}
          value={whose}
          onChange={setWhose}
          options={[
            { value: 'all', label: `${t('banList.all')} ${ui.formatCount(all.length)}` },
            { value: 'mine', label: `${t('banList.mine')} ${ui.formatCount(own.size)}` },
          ]}
        />
      }
      buttons={
        <ui.Button disabled={!bans.connection.id} onClick={() => setForm('add')}>
          <ui.LineIcon name="plus" /> {t('banList.add')}
        </ui.Button>
      }
      detail={detail}
      summary={(shown) => t('banList.count', { shown: shown.length, total: all.length })}
      options={<ui.Checkbox label={t('banList.highlightOwn')} checked={highlights} onChange={setHighlights} />}
      failed={t('banList.loadFailed')}
      empty={t('banList.empty')}
      emptyHint={t('banList.emptyHint')}
      noMatch={t('banList.noMatch')}
      label={t('banList.title')}
      columns={columns}
      rowHeight={44}
      idOf={({ banId }) => banId}
      sortedBy={{ column: 'created', descending: true }}
      selection={selectedId === undefined ? [] : [selectedId]}
      onSelect={([banId]) => choose(banId)}
      onOpen={(ban) => setForm(ban)}
      classOf={(ban) => highlights && own.has(ban) && 'is-own'}
    />
  );
}
