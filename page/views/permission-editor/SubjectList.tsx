// The editor's left side: the groups, the channels or the client to choose from.
import { type ReactNode, useMemo, useState } from 'react';
import type { PermissionGroupInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { channelLabel, channelNodes, channelNumberOf, pathTo, positiveInteger } from '../../services/tree/nodes';
import * as ui from '../../ui';
import { useTree } from '../../window/connection';
import type { Loaded } from '../../window/use-loader';
import { ServerIcon } from '../shared/ServerIcon';

interface Choice {
  id: number;
  name: string;
  depth?: number;
}

interface ChoicesProps<Item extends Choice> {
  label: string;
  items: readonly Item[];
  of: Parameters<typeof ui.ListState>[0]['of'];
  empty: string;
  selected: number | undefined;
  onSelect(id: number): void;
  before?(item: Item): ReactNode;
  after?(item: Item): ReactNode;
}

function Choices<Item extends Choice>({ label, items, of, empty, selected, onSelect, ...parts }: ChoicesProps<Item>) {
  const { t } = useI18n();
  const [filter, setFilter] = useState('');
  const wanted = filter.trim().toLowerCase();
  const shown = useMemo(
    () => items.filter(({ id, name }) => name.toLowerCase().includes(wanted) || String(id) === wanted),
    [items, wanted],
  );
  const columns: ui.Column<Item>[] = [
    {
      id: 'name',
      label,
      cell: (item) => (
        <span className="permission-choice" style={{ paddingInlineStart: wanted ? 0 : 14 * (item.depth ?? 0) }}>
          {parts.before?.(item)}
          <ui.OneLine>{item.name}</ui.OneLine>
          {parts.after?.(item)}
        </span>
      ),
    },
    { id: 'id', label: 'ID', width: '52px', atEnd: true, cell: ({ id }) => id },
  ];
  return (
    <>
      <ui.SearchField label={t('permissions.listFilterPlaceholder')} value={filter} onChange={setFilter} />
      <ui.ListState
        of={of}
        count={items.length}
        shown={shown.length}
        empty={empty}
        noMatch={t('permissions.noListMatches')}
      >
        <ui.Table
          label={label}
          columns={columns}
          rows={shown}
          idOf={({ id }) => id}
          selection={selected === undefined ? [] : [selected]}
          onSelect={([id]) => onSelect(id)}
        />
      </ui.ListState>
    </>
  );
}

interface GroupListProps {
  label: string;
  groups: Loaded<PermissionGroupInfo[]>;
  serverUniqueId?: string;
  selected: number | undefined;
  onSelect(id: number): void;
}

export function GroupList({ label, groups, serverUniqueId, selected, onSelect }: GroupListProps) {
  const { t } = useI18n();
  return (
    <Choices
      {...{ label, selected, onSelect }}
      items={groups.data ?? []}
      of={groups}
      empty={t('permissions.noGroupsFromServer')}
      before={({ iconId }) => <ServerIcon iconId={iconId} serverUniqueId={serverUniqueId} />}
      after={({ type }) =>
        type !== 1 && (
          <ui.Badge>{t(type === 0 ? 'permissionGroup.type.template' : 'permissionGroup.type.query')}</ui.Badge>
        )
      }
    />
  );
}

export function useChannels(): (Choice & { depth: number })[] {
  const tree = useTree();
  return useMemo(
    () =>
      channelNodes(tree).flatMap((node) => {
        const id = channelNumberOf(node.id);
        const depth = pathTo(tree, node.id).filter(({ type }) => type === 'channel').length - 1;
        return id ? [{ id, name: channelLabel(node), depth }] : [];
      }),
    [tree],
  );
}

interface ChannelListProps {
  channels: ReturnType<typeof useChannels>;
  selected: number | undefined;
  onSelect(id: number): void;
}

export function ChannelList({ channels, selected, onSelect }: ChannelListProps) {
  const { t } = useI18n();
  return (
    <Choices
      {...{ selected, onSelect }}
      label={t('permissions.tab.channel')}
      items={channels}
      of={{ data: channels, error: '', loading: false, reload: async () => {} }}
      empty={t('permissions.noChannels')}
    />
  );
}

interface ClientFormProps {
  databaseId: number | undefined;
  busy: boolean;
  /** One of the two ids is there. */
  onLoad(ids: { clientDatabaseId?: number; clientId?: number }): void;
}

export function ClientForm({ databaseId, busy, onLoad }: ClientFormProps) {
  const { t } = useI18n();
  const [typed, setTyped] = useState<string>();
  const [clientId, setClientId] = useState('');
  const ids = { clientDatabaseId: positiveInteger(typed ?? databaseId), clientId: positiveInteger(clientId) };
  return (
    <ui.Form
      className="yorn-stack"
      onSubmit={() => {
        if (!ids.clientDatabaseId && !ids.clientId) return;
        onLoad(ids);
        setTyped(undefined);
        setClientId('');
      }}
    >
      <ui.TextField
        label={t('permissions.field.clientDbId')}
        placeholder={t('permissions.clientDbIdPlaceholder')}
        inputMode="numeric"
        value={typed ?? String(databaseId ?? '')}
        onChange={setTyped}
      />
      <ui.TextField
        label={t('permissions.field.orClientId')}
        inputMode="numeric"
        value={clientId}
        onChange={(text) => {
          setClientId(text);
          setTyped('');
        }}
      />
      <ui.Button type="submit" disabled={busy || (!ids.clientDatabaseId && !ids.clientId)}>
        {t('permissions.load')}
      </ui.Button>
      <span className="yorn-hint">
        {databaseId ? t('permissions.activeDbId', { id: databaseId }) : t('permissions.noClientLoaded')}
      </span>
    </ui.Form>
  );
}
