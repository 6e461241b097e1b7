import { useMemo, useState } from 'react';
import type { PermissionGroupInfo, PermissionOverviewEntry, TreeNode } from '../../contract';
import { type Translate, useI18n } from '../../i18n';
import { channelNameIn, channelNodeId, channelNumberOf } from '../../services/tree/nodes';
import { Badge, type Column, formatCount, joined, Segmented } from '../../ui';
import { useConnectionLoader } from '../../window/use-loader';
import { ChannelSelect } from '../shared/ChannelSelect';
import { ServerTable } from '../shared/ServerTable';
import { usePermissionCatalog } from '../shared/use-permission-catalog';
import type { ToolProps } from './AdminToolWindow';
import { effectiveEntries, SOURCE } from './effective';
import { useTool } from './use-tool';

const SKIPPING = 'b_client_skip_channelgroup_permissions';

interface Names {
  serverGroups: PermissionGroupInfo[];
  channelGroups: PermissionGroupInfo[];
  tree: TreeNode[];
}

function sourceOf({ type, id1, id2 }: PermissionOverviewEntry, names: Names, t: Translate): string {
  const channel = channelNameIn(names.tree, id1) ?? `Channel ${id1}`;
  const nameIn = (groups: PermissionGroupInfo[], id: number) => groups.find((group) => group.id === id)?.name;
  switch (type) {
    case SOURCE.serverGroup:
      return `${nameIn(names.serverGroups, id1) ?? id1} (${t('adminTools.kind.serverGroup')})`;
    case SOURCE.client:
      return t('adminTools.kind.client');
    case SOURCE.channel:
      return `${channel} (${t('adminTools.kind.channel')})`;
    case SOURCE.channelGroup:
      return `${nameIn(names.channelGroups, id2) ?? id2} · ${channel} (${t('adminTools.kind.channelGroup')})`;
    case SOURCE.channelClient:
      return `${channel} (${t('adminTools.kind.channelClient')})`;
    default:
      return `#${type}:${id1}`;
  }
}

interface Shown {
  entry: PermissionOverviewEntry;
  index: number;
  name: string;
  source: string;
  effective: boolean;
}

export function Overview({ target }: ToolProps) {
  const { t } = useI18n();
  const [channelId, setChannelId] = useState(target.cid ?? 0);
  const [only, setOnly] = useState<'all' | 'effective'>('all');
  const clientDatabaseId = target.db ?? 0;

  const catalog = usePermissionCatalog();
  // The entries have only numbers, and those are the server's own.
  const permissions = catalog.data?.isForeign ? undefined : catalog.data?.permissions;
  const { data: known } = useConnectionLoader(async (call) => {
    const groups = (target: 'server' | 'channel') =>
      call('permissions:list-groups', { target, live: true }).catch(() => [] as PermissionGroupInfo[]);
    const [serverGroups, channelGroups] = await Promise.all([groups('server'), groups('channel')]);
    return { serverGroups, channelGroups };
  });
  const { data: tree } = useConnectionLoader((call) => call('connection:get-tree'));
  const { loaded, data, action } = useTool(
    async (call) =>
      clientDatabaseId > 0 ? call('connection:get-permission-overview', { clientDatabaseId, channelId }) : [],
    [channelId],
  );

  const rows = useMemo(() => {
    const names = new Map(permissions?.map(({ id, name }) => [id, name]));
    const skipPermissionId = permissions?.find(({ name }) => name === SKIPPING)?.id;
    const effective = effectiveEntries(data ?? [], { clientDatabaseId, channelId, skipPermissionId });
    const { serverGroups = [], channelGroups = [] } = known ?? {};
    return (data ?? []).map((entry, index): Shown => ({
      entry,
      index,
      name: names.get(entry.permissionId) ?? `#${entry.permissionId}`,
      source: sourceOf(entry, { serverGroups, channelGroups, tree: tree ?? [] }, t),
      effective: effective.has(entry),
    }));
  }, [permissions, known, tree, data, clientDatabaseId, channelId, t]);
  const effective = rows.filter((row) => row.effective);
  const listed = {
    ...loaded,
    error: loaded.error || (rows.length > 0 ? catalog.error : ''),
    reload: async () => void (await Promise.all([loaded.reload(), catalog.reload()])),
  };

  const columns: Column<Shown>[] = [
    {
      id: 'permission',
      label: t('adminTools.permission'),
      width: 'minmax(0, 3fr)',
      value: ({ name }) => name,
      ownDirection: true,
      cell: ({ name, entry }) => (
        <>
          {name} {entry.granted && <Badge>{t('adminTools.grant')}</Badge>}
        </>
      ),
    },
    { id: 'value', label: t('adminTools.value'), width: '64px', atEnd: true, value: ({ entry }) => entry.value },
    { id: 'source', label: t('adminTools.source'), width: 'minmax(0, 2fr)', value: ({ source }) => source },
    {
      id: 'flags',
      label: t('adminTools.flags'),
      width: '92px',
      extra: true,
      cell: ({ entry: { negated, skip } }) =>
        joined(negated && t('adminTools.negated'), skip && t('adminTools.skip')) || '—',
    },
  ];

  return (
    <ServerTable
      of={listed}
      rows={only === 'all' ? rows : effective}
      searchLabel={t('adminTools.search')}
      textsOf={({ name, entry, source }) => [`${name} ${entry.value} ${source}`]}
      action={action}
      toolbar={
        <>
          <ChannelSelect
            label={t('adminTools.channel')}
            none={t('adminTools.noChannel')}
            tree={tree ?? []}
            value={channelId > 0 ? channelNodeId(channelId) : ''}
            onChange={(id) => setChannelId(channelNumberOf(id) ?? 0)}
          />
          <Segmented
            label={t('adminTools.effective')}
            options={[
              { value: 'all', label: `${t('adminTools.all')} ${formatCount(rows.length)}` },
              { value: 'effective', label: `${t('adminTools.effective')} ${formatCount(effective.length)}` },
            ]}
            value={only}
            onChange={setOnly}
          />
        </>
      }
      summary={(shown) => joined(target.name, t('adminTools.count', { shown: shown.length, total: rows.length }))}
      empty={t('adminTools.noPermissions')}
      label={t('adminTools.permissionOverview')}
      columns={columns}
      idOf={({ index }) => index}
      classOf={(row) => !row.effective && 'is-overridden'}
    />
  );
}
