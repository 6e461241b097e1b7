// The editor's left side: the groups, the channels or the client to choose from.
import { type ReactNode, useMemo, useState } from 'react';
import { useI18n } from '../../i18n';
import { positiveInteger } from '../../services/tree/nodes';
import * as ui from '../../ui';
import { ServerIcon } from '../shared/ServerIcon';
import { GroupActions } from './GroupActions';
import { hasChannel, hasClient, TABS } from './subjects';
import type { Subject } from './use-subject';

interface Props {
  of: Subject;
  serverUniqueId?: string;
}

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
        <span
          className="permission-choice yorn-row"
          style={{ paddingInlineStart: wanted ? 0 : 14 * (item.depth ?? 0) }}
        >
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

function GroupList({ of, serverUniqueId }: Props) {
  const { t } = useI18n();
  return (
    <Choices
      label={t(TABS[of.tab])}
      items={of.groups.data ?? []}
      of={of.groups}
      empty={t('permissions.noGroupsFromServer')}
      selected={of.groupId}
      onSelect={(groupId) => {
        of.setSelection({ groupId });
        of.setError('');
      }}
      before={({ iconId }) => <ServerIcon iconId={iconId} serverUniqueId={serverUniqueId} />}
      after={({ type }) =>
        type !== 1 && (
          <ui.Badge>{t(type === 0 ? 'permissionGroup.type.template' : 'permissionGroup.type.query')}</ui.Badge>
        )
      }
    />
  );
}

function ChannelList({ of: { channels, channelId, setSelection, groups } }: Props) {
  const { t } = useI18n();
  const { connection } = groups;
  const data = connection.connected ? channels : undefined;
  return (
    <Choices
      label={t('permissions.tab.channel')}
      items={channels}
      of={{ data, connection, error: '', loading: false, reload: async () => {} }}
      empty={t('permissions.noChannels')}
      selected={channelId}
      onSelect={(id) => setSelection((old) => ({ ...old, channelId: id }))}
    />
  );
}

function ClientForm({ of: { selection, busy, loadClient } }: Props) {
  const { t } = useI18n();
  const [typed, setTyped] = useState<string>();
  const [clientId, setClientId] = useState('');
  const databaseId = selection.clientDatabaseId;
  const ids = { clientDatabaseId: positiveInteger(typed ?? databaseId), clientId: positiveInteger(clientId) };
  return (
    <ui.Form
      className="yorn-stack"
      onSubmit={() => {
        if (!ids.clientDatabaseId && !ids.clientId) return;
        void loadClient(ids);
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
    </ui.Form>
  );
}

export function SubjectList(props: Props) {
  const { tab, target } = props.of;
  return (
    <>
      {target && <GroupActions of={props.of} />}
      {target && <GroupList key={target} {...props} />}
      {hasClient(tab) && <ClientForm key={tab} {...props} />}
      {hasChannel(tab) && <ChannelList {...props} />}
    </>
  );
}
