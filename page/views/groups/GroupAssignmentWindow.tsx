import './group-assignment.css';
import { useRef, useState } from 'react';
import { closeWindow } from '../../bridge';
import { isFloodingError, isMissingPermissionError, isRefusal } from '../../bridge/errors';
import type { PermissionGroupClient } from '../../contract';
import { t } from '../../i18n';
import { databaseIdIn } from '../../services/permissions/database-id';
import { isNormalGroup } from '../../services/permissions/groups';
import { findClient, findClientByUniqueId, positiveInteger, uniqueIdOf } from '../../services/tree/nodes';
import { Button, Checkbox, joined, ListState, matchesSearch, Notice, SearchField, WindowLayout } from '../../ui';
import { confirmOwnRights } from '../../ui/confirm';
import { useServerInfo } from '../../window/connection';
import { useOpening } from '../../window/route';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { useOnFocus, useWindow } from '../../window/use-window';
import { ServerIcon } from '../shared/ServerIcon';

const FEW = 8;

interface Person {
  databaseId: number;
  /** Known of those who are in view. */
  uniqueId?: string;
}

/**
 * In which of the groups the client is. The tree has those of whoever is in view. For others they are filled as the
 * server tells: one question after another, since a hundred at once would look like an attack to it. A group whose
 * members it doesn't tell is left out.
 */
function useMembership(person: Person | undefined, groupIds: readonly number[]) {
  const clientDatabaseId = person?.databaseId;
  const [assigned, setAssigned] = useState<ReadonlyMap<number, boolean>>(new Map());
  const newest = useRef({});
  const key = groupIds.join();
  const isAmong = (members: readonly PermissionGroupClient[]) =>
    members.some((member) => member.clientDatabaseId === clientDatabaseId);
  const asked = useConnectionLoader(
    async (call) => {
      const mine = (newest.current = {});
      setAssigned(new Map());
      const node = person?.uniqueId && findClientByUniqueId(await call('connection:get-tree'), person.uniqueId);
      if (mine !== newest.current) return;
      const own = node ? node.meta?.serverGroups : undefined;
      if (own?.length) return setAssigned(new Map(groupIds.map((groupId) => [groupId, own.includes(String(groupId))])));
      const refusals: unknown[] = [];
      for (const groupId of clientDatabaseId ? groupIds : []) {
        const members = await call('permissions:list-group-clients', { groupId }).catch((failure) => {
          // A server that is silent would be waited for anew with each group, and who may not see the members of the
          // first one may see nobody's.
          const isFirst = groupId === groupIds[0];
          const endsAll = !isRefusal(failure) || isFloodingError(failure);
          if (endsAll || (isFirst && isMissingPermissionError(failure))) throw failure;
          refusals.push(failure);
        });
        if (mine !== newest.current) return;
        if (!members) continue;
        // What was ticked meanwhile is newer.
        setAssigned((old) => (old.has(groupId) ? old : new Map(old).set(groupId, isAmong(members))));
      }
      if (refusals.length > 0) throw refusals[0];
    },
    [clientDatabaseId, key],
  );
  const assign = (groupId: number, isMember: boolean) => setAssigned((old) => new Map(old).set(groupId, isMember));
  async function askAgain(groupId: number) {
    const members = await asked.connection.call('permissions:list-group-clients', { groupId }).catch(() => undefined);
    if (members) assign(groupId, isAmong(members));
    return members && isAmong(members);
  }
  return { assigned, assign, askAgain, loading: asked.loading, failure: asked.error, reload: asked.reload };
}

export default function GroupAssignmentWindow() {
  const { query } = useOpening();
  const id = (name: string) => positiveInteger(query.get(name) ?? undefined);
  const nickname = query.get('nickname')?.trim();
  const isSelf = query.get('isSelf') === '1';
  const [filter, setFilter] = useState('');
  const [changing, setChanging] = useState<number>();
  const person = useRef<Person>(undefined);
  const server = useServerInfo();
  useWindow(t('serverGroups.title'));

  const client = useConnectionLoader(async (call) => {
    // Asked once: after a lost connection the client's id may be somebody else's.
    if (person.current) return person.current;
    const clientId = id('clientId');
    const node = clientId ? findClient(await call('connection:get-tree'), clientId) : undefined;
    const databaseId =
      id('clientDatabaseId') ??
      (clientId && databaseIdIn(await call('permissions:resolve-client-database-id', { clientId })));
    if (!databaseId) throw new Error(t('serverGroups.noDbId'));
    return (person.current = { databaseId, uniqueId: uniqueIdOf(node) });
  });
  const groups = useConnectionLoader((call) => call('permissions:list-groups', { target: 'server', live: true }));
  const { data, connection } = client;
  const clientDatabaseId = data?.databaseId;
  const all = (groups.data ?? []).filter(isNormalGroup);
  const { assigned, assign, ...membership } = useMembership(
    data,
    all.map((group) => group.id),
  );
  const { error, setError, run } = useAction();
  const failure = error || client.error;
  useOnFocus(groups.reload);

  async function change(groupId: number, isMember: boolean) {
    if (isSelf && !isMember && !(await confirmOwnRights(connection.left))) return;
    setChanging(groupId);
    const command = isMember ? 'permissions:add-group-client' : 'permissions:remove-group-client';
    if (await run(() => connection.call(command, { groupId, clientDatabaseId: clientDatabaseId! })))
      assign(groupId, isMember);
    else if ((await membership.askAgain(groupId)) === isMember) setError(''); // another administrator was quicker
    setChanging(undefined);
  }

  const shown = all.filter((group) => matchesSearch(filter, group.name) || String(group.id) === filter.trim());
  const count = [...assigned.values()].filter(Boolean).length;
  const isKnown = clientDatabaseId !== undefined && groups.data !== undefined && !membership.loading;
  const isHidden = client.error || groups.error || (membership.failure && assigned.size === 0);
  const intro = isKnown ? t('serverGroups.assignedCount', { count, total: all.length }) : t('serverGroups.loading');
  return (
    <WindowLayout
      header={
        <h1 className="group-assignment-title">
          {nickname ? t('serverGroups.titleWithNick', { name: nickname }) : t('serverGroups.title')}
        </h1>
      }
      footer={<Button onClick={closeWindow}>{t('serverGroups.close')}</Button>}
    >
      <p className="yorn-hint">
        {joined(!isHidden && intro, clientDatabaseId && `${t('permissions.field.clientDbId')} ${clientDatabaseId}`)}
      </p>
      {isSelf && (
        <Notice kind="warn">
          <span>
            <strong>{t('serverGroups.selfWarningTitle')}</strong> {t('serverGroups.selfWarningBody')}
          </span>
        </Notice>
      )}
      <Notice kind="error">{failure}</Notice>
      {membership.failure && (
        <Notice kind="error">
          {membership.failure} <Button onClick={membership.reload}>{t('common.refresh')}</Button>
        </Notice>
      )}
      {all.length > FEW && (
        <SearchField label={t('serverGroups.filterPlaceholder')} value={filter} onChange={setFilter} />
      )}
      <ListState
        of={groups}
        count={all.length}
        shown={shown.length}
        empty={t('serverGroups.empty')}
        noMatch={t('permissions.noListMatches')}
      >
        {shown.map((group) => (
          <div key={group.id} className="group-assignment yorn-row">
            <Checkbox
              label={group.name}
              checked={assigned.get(group.id) ?? false}
              disabled={changing !== undefined || !clientDatabaseId || !assigned.has(group.id)}
              onChange={(isMember) => change(group.id, isMember)}
            />
            <ServerIcon iconId={group.iconId} serverUniqueId={server?.uniqueId ?? undefined} />
            <span className="yorn-hint">#{group.id}</span>
          </div>
        ))}
      </ListState>
    </WindowLayout>
  );
}
