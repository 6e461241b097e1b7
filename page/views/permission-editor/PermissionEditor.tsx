import './permission-editor.css';
import { useEffect, useMemo, useState } from 'react';
import type { PermissionInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { useStoredFlag, writeSetting } from '../../lib/settings';
import * as ui from '../../ui';
import { useServerInfo } from '../../window/connection';
import { useConnectionLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { IconPicker } from '../shared/IconPicker';
import { usePermissionCatalog } from '../shared/use-permission-catalog';
import { Members } from './Members';
import { PermissionTable } from './PermissionTable';
import { SubjectList } from './SubjectList';
import { EDITOR_TABS, hasClient, isUseless, TABS } from './subjects';
import { usePermissions } from './use-permissions';
import { useSubject } from './use-subject';
import type { Change } from './values';

const SHOWS_ALL = 'showAllPermissions';
const GROUP_TYPES = ['template', 'normal', 'query'];

export default function PermissionEditor() {
  const { t } = useI18n();
  useWindow(t('permissions.windowTitle'));

  const chosen = useSubject();
  const { tab, target, groups, group, channel, subject, awaitsClient, showsMembers, busy, error } = chosen;
  const { connected } = groups.connection;
  const [search, setSearch] = useState('');
  const [assignedOnly, setAssignedOnly] = useState(false);
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set());
  const showsAll = useStoredFlag(SHOWS_ALL, false);
  const catalog = usePermissionCatalog();
  const serverUniqueId = useServerInfo()?.uniqueId ?? undefined;
  const permissions = usePermissions(subject, chosen.setError);
  const { values, applying } = permissions;
  useEffect(() => {
    if (chosen.isGone) void permissions.reload(); // the server says so
  }, [chosen.isGone]);

  async function change(change: Change) {
    const done = await permissions.apply(change);
    // The list has its order and its icons from these.
    if (target && (change.name === 'i_group_sort_id' || change.name === 'i_icon_id') && done) await groups.reload();
  }

  // Looked through once for each letter of a search.
  const shown = useMemo(() => {
    const isShown = ({ name, description }: PermissionInfo) =>
      (!assignedOnly || values.has(name)) &&
      (showsAll || !isUseless(tab, name)) &&
      ui.matchesSearch(search, name, description);
    return new Set(catalog.data?.permissions.filter(isShown).map(({ name }) => name));
  }, [catalog.data, assignedOnly, values, showsAll, tab, search]);
  const count = subject ? shown.size : 0;

  const { clientDatabaseId: id = 0 } = chosen.selection;
  const client = useConnectionLoader((call) => call('connection:get-client-db-info', { clientDatabaseId: id }), [id], {
    when: id > 0,
  });
  const person = id > 0 && ui.joined(client.data?.nickname, t('permissions.activeDbId', { id }));
  const facts = ui.joined(
    group && t('permissions.groupId', { id: group.id }),
    group && t(`permissionGroup.type.${GROUP_TYPES[group.type] ?? 'normal'}`),
    channel && person,
    channel && t('permissions.channelId', { id: channel.id }),
    permissions.loading && t('permissions.loadingValues'),
    permissions.data && t('permissions.assignedCount', { count: values.size }),
  );

  return (
    <ui.WindowLayout
      className="is-split"
      header={
        <ui.Tabs
          label={t('permissions.windowTitle')}
          value={tab}
          onChange={chosen.choose}
          tabs={EDITOR_TABS.map((id) => ({ id, label: t(TABS[id]) }))}
        />
      }
    >
      <aside className="yorn-table-side permission-subjects" aria-label={t(TABS[tab])}>
        <SubjectList of={chosen} serverUniqueId={serverUniqueId} />
      </aside>
      <fieldset className="yorn-table-side" disabled={chosen.isClosed}>
        <ui.Notice kind="error" onDismiss={error ? () => chosen.setError('') : undefined}>
          {error || catalog.error}
        </ui.Notice>
        <ui.Row>
          <ui.TwoLines name={group?.name ?? channel?.name ?? (person || t(TABS[tab]))}>
            {subject ? facts : t(awaitsClient ? 'common.loading' : 'permissions.selectLeft')}
          </ui.TwoLines>
          {group && (
            <IconPicker
              key={`${target} ${group.id}`}
              source="permission-editor"
              iconId={values.get('i_icon_id')?.value ?? 0}
              serverUniqueId={serverUniqueId}
              disabled={busy || permissions.loading}
              onChange={(iconId) => change({ name: 'i_icon_id', mode: 'value', value: iconId || null })}
            />
          )}
          {target === 'server' && (
            <ui.Button disabled={!group} onClick={() => chosen.setShowsMembers(!showsMembers)}>
              {t(showsMembers ? 'permissions.hideClients' : 'permissions.showClients')}
            </ui.Button>
          )}
          <ui.IconButton icon="refresh" label={t('common.refresh')} disabled={!subject} onClick={permissions.reload} />
        </ui.Row>
        {showsMembers && group && <Members key={group.id} group={group} />}
        <ui.Row className="permission-filters is-wrapping">
          <ui.SearchField label={t('permissions.filterPlaceholder')} value={search} onChange={setSearch} />
          <ui.Checkbox label={t('permissions.assignedOnly')} checked={assignedOnly} onChange={setAssignedOnly} />
          <ui.Checkbox
            label={t('permissions.showAll')}
            title={t('permissions.showAllTitle')}
            checked={showsAll}
            onChange={(all) => writeSetting(SHOWS_ALL, all)}
          />
          <span className="yorn-hint">{t('permissions.visibleCount', { count })}</span>
        </ui.Row>
        {awaitsClient ? (
          <ui.EmptyState icon={<ui.Spinner />}>{t('common.loading')}</ui.EmptyState>
        ) : !subject ? (
          <ui.EmptyState title={t('permissions.selectLeft')}>
            {hasClient(tab) && t('permissions.clientHint')}
          </ui.EmptyState>
        ) : (
          <ui.ListState
            of={permissions.error ? permissions : catalog}
            count={permissions.error ? 0 : (catalog.data?.permissions.length ?? 0)}
            empty={t('permissions.noMatches')}
          >
            {count === 0 && !permissions.loading ? (
              <ui.EmptyState title={t(assignedOnly && !search ? 'permissions.noAssigned' : 'permissions.noMatches')}>
                {(assignedOnly || search) && (
                  <ui.Button
                    onClick={() => {
                      setSearch('');
                      setAssignedOnly(false);
                    }}
                  >
                    {t('permissions.resetFilter')}
                  </ui.Button>
                )}
              </ui.EmptyState>
            ) : (
              <PermissionTable
                catalog={catalog.data!}
                assigned={values}
                shown={shown}
                applying={applying}
                disabled={busy || permissions.loading || !connected}
                folded={folded}
                onFold={setFolded}
                onChange={change}
              />
            )}
          </ui.ListState>
        )}
      </fieldset>
    </ui.WindowLayout>
  );
}
