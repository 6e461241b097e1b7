import './privilege-keys.css';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import type { PermissionGroupInfo, PrivilegeKeyAction, PrivilegeKeyEntry } from '../../contract';
import { t } from '../../i18n';
import { showPrivilegeKeyMenu } from '../../menus/small-menus';
import * as ui from '../../ui';
import { useAction } from '../../window/use-action';
import { useCompleted } from '../../window/use-completed';
import { useConnectionLoader } from '../../window/use-loader';
import { useWindow } from '../../window/use-window';
import { loggedCopy } from '../shared/copied';
import { ServerTable } from '../shared/ServerTable';
import { KeyDetail } from './KeyDetail';
import { NewKey } from './NewKey';

const CHANNEL_GROUP = 1;

/** Newer keys name their group only in their actions: 1 adds to a server group, 3 sets a channel group. */
function withGroup(key: PrivilegeKeyEntry, actions: PrivilegeKeyAction[]): PrivilegeKeyEntry {
  const action = actions.find(({ type, id1 }) => (type === 1 || type === 3) && id1 > 0);
  if (!action) return key;
  const groupId = action.id1;
  return action.type === 3 ? { ...key, groupId, type: CHANNEL_GROUP, channelId: action.id2 } : { ...key, groupId };
}

const shortened = (token: string) => (token.length > 22 ? `${token.slice(0, 10)}…${token.slice(-8)}` : token);

export default function PrivilegeKeysWindow() {
  useWindow(t('privilegeKey.managerTitle'));
  const keys = useConnectionLoader((call) => call('connection:list-privilege-keys'), [], { emptiesOnFailure: true });
  const { call, visit, left } = keys.connection;
  const { data: groups, reload: reloadGroups } = useConnectionLoader(async (call) => {
    const of = (target: 'server' | 'channel') =>
      call('permissions:list-groups', { target }).catch(() => [] as PermissionGroupInfo[]);
    return { server: await of('server'), channel: await of('channel') };
  });
  const action = useAction('', { holdsWindow: true });
  const [selected, select] = useState<string>();
  const [creates, setCreates] = useState(false);
  const lastGroup = useRef<number>();
  useEffect(() => {
    lastGroup.current = undefined;
    select(undefined);
    setCreates(false);
  }, [visit]);

  const groupName = ({ type, groupId }: PrivilegeKeyEntry) => {
    const known = type === CHANNEL_GROUP ? groups?.channel : groups?.server;
    return groupId ? (known?.find(({ id }) => id === groupId)?.name ?? String(groupId)) : '—';
  };
  const kindOf = ({ type, channelId }: PrivilegeKeyEntry) =>
    ui.joined(
      t(type === CHANNEL_GROUP ? 'privilegeKey.channelGroup' : 'privilegeKey.serverGroup'),
      channelId > 0 && `${t('privilegeKey.channel')} ${channelId}`,
    );

  function create() {
    setCreates(true);
    if (!groups?.server.length) void reloadGroups();
  }

  async function remove(token: string) {
    await action.run(() => call('connection:delete-privilege-key', { token }));
    await keys.reload();
  }

  async function openMenu(token: string, { clientX, clientY }: MouseEvent) {
    const choice = await showPrivilegeKeyMenu(clientX, clientY, left);
    const { onCopied, onRefused } = loggedCopy(t('privilegeKey.field'));
    if (choice === 'privilegeKey.copy') await navigator.clipboard.writeText(token).then(onCopied, onRefused);
    else if (choice === 'privilegeKey.delete') await remove(token);
  }

  const columns: ui.Column<PrivilegeKeyEntry>[] = [
    {
      id: 'key',
      label: t('privilegeKey.columnKey'),
      width: 'minmax(0, 3fr)',
      value: ({ description, token }) => description || token,
      cell: ({ description, token }) => (
        <span title={token}>
          <ui.TwoLines name={description || t('privilegeKey.noDescription')}>{shortened(token)}</ui.TwoLines>
        </span>
      ),
    },
    {
      id: 'group',
      label: t('privilegeKey.group'),
      width: 'minmax(0, 2fr)',
      value: groupName,
      cell: (key) => <ui.TwoLines name={groupName(key)}>{kindOf(key)}</ui.TwoLines>,
    },
    {
      id: 'created',
      label: t('privilegeKey.created'),
      width: '128px',
      extra: true,
      value: ({ created }) => created ?? 0,
      cell: ({ created }) => ui.formatDate(created, 'short'),
    },
    ui.buttonColumn('copy', t('common.copy'), ({ token }) => (
      <ui.CopyButton text={token} {...loggedCopy(t('privilegeKey.field'))} />
    )),
  ];

  const data = useCompleted(keys.data, async (key) => {
    const actions = await call('connection:get-privilege-key-actions', { token: key.token });
    return withGroup(key, actions);
  });
  const chosen = data.find(({ token }) => token === selected);
  const newKey = (
    <ui.Button disabled={!keys.connection.id || creates} onClick={create}>
      <ui.LineIcon name="plus" /> {t('privilegeKey.newKey')}
    </ui.Button>
  );
  return (
    <ServerTable
      of={keys}
      rows={data}
      searchLabel={t('privilegeKey.search')}
      textsOf={(key) => [key.token, key.description, groupName(key)]}
      action={action}
      toolbar={newKey}
      detail={
        creates ? (
          <NewKey
            call={call}
            groups={groups?.server ?? []}
            last={lastGroup}
            onCreated={keys.reload}
            onClose={() => setCreates(false)}
          />
        ) : chosen ? (
          <KeyDetail
            key={chosen.token}
            entry={chosen}
            group={groupName(chosen)}
            kind={kindOf(chosen)}
            serverGroups={groups?.server ?? []}
            busy={action.busy}
            onChanged={keys.reload}
            onDelete={() => remove(chosen.token)}
          />
        ) : (
          <ui.EmptyState title={t('privilegeKey.noneSelected')}>{t('privilegeKey.noneSelectedHint')}</ui.EmptyState>
        )
      }
      failed={t('privilegeKey.loadFailed')}
      empty={t('privilegeKey.empty')}
      emptyHint={t('privilegeKey.emptyHint')}
      noMatch={t('privilegeKey.noMatch')}
      label={t('privilegeKey.managerTitle')}
      columns={columns}
      rowHeight={44}
      idOf={({ token }) => token}
      selection={selected === undefined || creates ? [] : [selected]}
      onSelect={([token]) => {
        select(token);
        setCreates(false);
      }}
      onContextMenu={({ token }, event) => openMenu(token, event)}
      sortedBy={{ column: 'created', descending: true }}
    />
  );
}
