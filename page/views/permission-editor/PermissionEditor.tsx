import './permission-editor.css';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { PermissionInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { useStoredFlag, writeSetting } from '../../lib/settings';
import { databaseIdIn } from '../../services/permissions/database-id';
import * as ui from '../../ui';
import { useConnectionEvent, useServerInfo } from '../../window/connection';
import { useOpening } from '../../window/route';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useDocumentTitle, useEscapeClosesWindow } from '../../window/use-window';
import { IconPicker } from '../shared/IconPicker';
import { usePermissionCatalog } from '../shared/use-permission-catalog';
import { GroupActions } from './GroupActions';
import { Members } from './Members';
import { PermissionTable } from './PermissionTable';
import { ChannelList, ClientForm, GroupList, useChannels } from './SubjectList';
import {
  type EditorTab,
  groupTargetOf,
  hasChannel,
  hasClient,
  isUseless,
  openedOn,
  type Selection,
  subjectOf,
  TABS,
} from './subjects';
import { usePermissions } from './use-permissions';
import type { Change } from './values';

const SHOWS_ALL = 'showAllPermissions';
const TAB_TEXTS: Record<EditorTab, string> = {
  'groups-server': 'permissions.tab.serverGroups',
  'groups-channel': 'permissions.tab.channelGroups',
  channel: 'permissions.tab.channel',
  client: 'permissions.tab.client',
  'client-channel': 'permissions.tab.clientChannel',
};
const GROUP_TYPES = ['template', 'normal', 'query'];

export default function PermissionEditor() {
  const { t } = useI18n();
  const opening = useOpening();
  const [opened] = useState(() => openedOn(opening.query));
  useDocumentTitle(t('permissions.windowTitle'));
  useEscapeClosesWindow();

  const [tab, setTab] = useState<EditorTab>(opened.tab);
  const [selection, setSelection] = useState<Selection>(opened.selection);
  const [search, setSearch] = useState('');
  const [assignedOnly, setAssignedOnly] = useState(false);
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set());
  const showsAll = useStoredFlag(SHOWS_ALL, false);
  const [showsMembers, setShowsMembers] = useState(false);
  const { busy, error, setError, run } = useAction();

  const target = groupTargetOf(tab);
  const groups = useConnectionLoader(
    (call) => (target ? call('permissions:list-groups', { target, live: true }) : Promise.resolve([])),
    [target],
  );
  const { call } = groups.connection;
  const catalog = usePermissionCatalog();
  const server = useServerInfo();
  const channels = useChannels();

  // At first the first one is shown. It stays when another one gets its place or when it is gone: whoever is about to
  // change something would change it there.
  const groupId = target && groups.data && (selection.groupId ?? groups.data[0]?.id);
  const channelId = hasChannel(tab) ? (selection.channelId ?? channels[0]?.id) : undefined;
  useEffect(() => {
    if (groupId || channelId) setSelection((old) => ({ ...old, groupId, channelId }));
  }, [groupId, channelId]);
  const subject = subjectOf(tab, { ...selection, groupId, channelId });
  const permissions = usePermissions(subject, setError);
  const { values, applying } = permissions;
  const group = groups.data?.find(({ id }) => id === groupId);
  const channel = channels.find(({ id }) => id === channelId);
  const isGone = Boolean((groupId && !group) || (channelId && channels.length > 0 && !channel));
  useEffect(() => {
    if (isGone) void permissions.reload(); // the server says so
  }, [isGone]);

  async function loadClient(ids: { clientDatabaseId?: number; clientId?: number }) {
    await run(async () => {
      const { clientDatabaseId, clientId } = ids;
      const id = clientDatabaseId ?? databaseIdIn(await call('permissions:resolve-client-database-id', { clientId }));
      setSelection((old) => ({ ...old, clientDatabaseId: id }));
    });
  }

  const { connected } = groups.connection;
  // Asked once: after a lost connection the client's id may be somebody else's.
  const wanted = useRef(opened.selection.clientDatabaseId ? undefined : opened.clientId);
  useEffect(() => {
    const clientId = connected ? wanted.current : undefined;
    if (!clientId) return;
    wanted.current = undefined;
    void loadClient({ clientId });
  }, [connected]);

  // Opened again on the same one, the editor shows it again, wherever the user has gone since.
  const seen = useRef(opening);
  useEffect(() => {
    if (seen.current === opening) return;
    seen.current = opening;
    const { tab: named, selection: chosen, clientId } = openedOn(opening.query);
    if (named !== tab) choose(named);
    if (Object.values(chosen).some(Boolean)) setSelection(chosen);
    if (clientId && !chosen.clientDatabaseId) void loadClient({ clientId });
  }, [opening]);

  const reloadGroups = groups.reload;
  useEffect(() => {
    window.addEventListener('focus', reloadGroups);
    return () => window.removeEventListener('focus', reloadGroups);
  }, [reloadGroups]);
  useConnectionEvent('permissions:on-groups-changed', ({ target: changed, reason, groupId: id }) => {
    if (changed !== target) return;
    if (id && ['create', 'copy', 'rename'].includes(reason)) setSelection((old) => ({ ...old, groupId: id }));
    void reloadGroups();
  });

  function choose(next: EditorTab) {
    setTab(next);
    setSelection({});
    setError('');
    setShowsMembers(false);
  }

  async function change(change: Change) {
    const done = await permissions.apply(change);
    // The list has its order and its icons from these.
    if (target && (change.name === 'i_group_sort_id' || change.name === 'i_icon_id') && done) await reloadGroups();
  }

  const isShown = useCallback(
    (permission: PermissionInfo) =>
      (!assignedOnly || values.has(permission.name)) &&
      (showsAll || !isUseless(tab, permission.name)) &&
      ui.matchesSearch(search, permission.name, permission.description),
    [assignedOnly, values, showsAll, tab, search],
  );
  const count = useMemo(
    () => (subject ? (catalog.data?.permissions.filter(isShown).length ?? 0) : 0),
    [Boolean(subject), catalog.data, isShown],
  );

  const awaitsClient = !subject && hasClient(tab) && (busy || wanted.current !== undefined);
  const title =
    group?.name ?? channel?.name ?? (subject && t('permissions.activeDbId', { id: selection.clientDatabaseId! }));
  const facts = [
    group && t('permissions.groupId', { id: group.id }),
    group && t(`permissionGroup.type.${GROUP_TYPES[group.type] ?? 'normal'}`),
    hasClient(tab) && channel && t('permissions.activeDbId', { id: selection.clientDatabaseId ?? 0 }),
    channel && t('permissions.channelId', { id: channel.id }),
    permissions.loading && t('permissions.loadingValues'),
    permissions.data && t('permissions.assignedCount', { count: values.size }),
  ];

  const list = (
    <>
      {target && (
        <>
          <GroupActions
            target={target}
            group={group}
            groups={groups}
            busy={busy}
            run={run}
            onDeleted={(id, next) => setSelection((old) => (old.groupId === id ? { groupId: next } : old))}
          />
          <GroupList
            key={target}
            label={t(TAB_TEXTS[tab])}
            groups={groups}
            serverUniqueId={server?.uniqueId ?? undefined}
            selected={groupId}
            onSelect={(id) => {
              setSelection({ groupId: id });
              setError('');
            }}
          />
        </>
      )}
      {hasClient(tab) && (
        <ClientForm key={tab} databaseId={selection.clientDatabaseId} busy={busy} onLoad={loadClient} />
      )}
      {hasChannel(tab) && (
        <ChannelList
          channels={channels}
          selected={channelId}
          onSelect={(id) => setSelection((old) => ({ ...old, channelId: id }))}
        />
      )}
    </>
  );

  return (
    <ui.WindowLayout
      className="permission-editor"
      header={
        <ui.Tabs
          label={t('permissions.windowTitle')}
          value={tab}
          onChange={choose}
          tabs={TABS.map((id) => ({ id, label: t(TAB_TEXTS[id]) }))}
        />
      }
    >
      <aside className="permission-subjects" aria-label={t(TAB_TEXTS[tab])}>
        {list}
      </aside>
      <div className="permission-values">
        {(error || catalog.error) && (
          <ui.Notice kind="error" onDismiss={error ? () => setError('') : undefined}>
            {error || catalog.error}
          </ui.Notice>
        )}
        <ui.Row>
          <ui.TwoLines name={title ?? t(TAB_TEXTS[tab])}>
            {subject
              ? facts.filter(Boolean).join(' · ')
              : t(awaitsClient ? 'common.loading' : 'permissions.selectLeft')}
          </ui.TwoLines>
          {group && (
            <IconPicker
              key={`${target} ${group.id}`}
              source="permission-editor"
              iconId={values.get('i_icon_id')?.value ?? 0}
              serverUniqueId={server?.uniqueId ?? undefined}
              disabled={busy || permissions.loading}
              onChange={(iconId) => change({ name: 'i_icon_id', mode: 'value', value: iconId || null })}
            />
          )}
          {target === 'server' && (
            <ui.Button disabled={!group} onClick={() => setShowsMembers(!showsMembers)}>
              {t(showsMembers ? 'permissions.hideClients' : 'permissions.showClients')}
            </ui.Button>
          )}
          <ui.IconButton label={t('common.refresh')} disabled={!subject} onClick={permissions.reload}>
            <ui.LineIcon name="refresh" />
          </ui.IconButton>
        </ui.Row>
        {showsMembers && group && <Members key={group.id} groupId={group.id} />}
        <ui.Row className="permission-filters">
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
                isShown={isShown}
                applying={applying}
                disabled={busy || permissions.loading || !connected}
                folded={folded}
                onFold={setFolded}
                onChange={change}
              />
            )}
          </ui.ListState>
        )}
      </div>
    </ui.WindowLayout>
  );
}
