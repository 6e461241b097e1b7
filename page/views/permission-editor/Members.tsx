import { useEffect, useRef, useState } from 'react';
import type { Asked, PermissionGroupClient, PermissionGroupInfo, TreeNode } from '../../contract';
import { useI18n } from '../../i18n';
import { clientNodes, ownNode, positiveInteger, uniqueIdOf } from '../../services/tree/nodes';
import * as ui from '../../ui';
import { askConfirm, confirmOwnRights } from '../../ui/confirm';
import { useTree } from '../../window/connection';
import { useAction } from '../../window/use-action';
import { useConnectionLoader } from '../../window/use-loader';
import { ActionDialog } from '../shared/ActionDialog';
import { databaseIdIn } from '../../services/permissions/database-id';

const nameOf = ({ nickname, clientDatabaseId }: PermissionGroupClient) => nickname || `Client #${clientDatabaseId}`;

/** Who is in a server group. */
export function Members({ group: { id: groupId, name: group } }: { group: PermissionGroupInfo }) {
  const { t } = useI18n();
  const members = useConnectionLoader((call) => call('permissions:list-group-clients', { groupId }), [groupId]);
  const { call } = members.connection;
  const { busy, error, run } = useAction();
  const [adding, setAdding] = useState(false);
  const { data = [], reload } = members;

  // Other administrators change them too. That shows by those who are online, and who were so before.
  const tree = useTree();
  const known = useRef(new Map<string, boolean>());
  useEffect(() => {
    const isInside = ({ meta }: TreeNode) => meta?.serverGroups?.includes(String(groupId)) ?? false;
    const now = new Map(clientNodes(tree).map((node) => [node.id, isInside(node)]));
    if ([...now].some(([id, inside]) => known.current.get(id) === !inside)) void reload();
    known.current = now;
  }, [tree, groupId, reload]);

  async function remove(member: PermissionGroupClient) {
    const { clientDatabaseId, uniqueId } = member;
    const { left: signal } = members.connection;
    const isSelf = uniqueId !== undefined && uniqueId === uniqueIdOf(ownNode(tree));
    // Whoever is gone from the list can be added again only by a number that nobody remembers.
    const question = { title: t('permissions.removeMember'), message: nameOf(member), danger: true, signal };
    if (!(await (isSelf ? confirmOwnRights(signal) : askConfirm({ ...question, confirmLabel: t('common.remove') }))))
      return;
    await run(() => call('permissions:remove-group-client', { groupId, clientDatabaseId }));
    await members.reload();
  }

  const columns: ui.Column<(typeof data)[number]>[] = [
    {
      id: 'name',
      label: t('common.nickname'),
      value: nameOf,
    },
    {
      id: 'id',
      label: t('permissions.field.clientDbId'),
      width: '130px',
      atEnd: true,
      value: ({ clientDatabaseId }) => clientDatabaseId,
    },
    ui.buttonColumn('remove', t('permissions.removeMember'), (member) => (
      <ui.RemoveButton label={t('permissions.removeMember')} disabled={busy} onClick={() => remove(member)} />
    )),
  ];
  const count = t(data.length === 1 ? 'permissions.memberCountOne' : 'permissions.memberCountMany', {
    count: data.length,
  });
  return (
    <section className="permission-members" aria-label={t('permissions.clientsInGroup')}>
      <ui.Row>
        <strong>{t('permissions.clientsInGroup')}</strong>
        {members.data && <span className="yorn-hint">{count}</span>}
        <ui.Spacer />
        <ui.Button onClick={() => setAdding(true)}>
          <ui.LineIcon name="plus" /> {t('permissions.addMember')}
        </ui.Button>
      </ui.Row>
      <ui.Notice kind="error">{error}</ui.Notice>
      <ui.ListState of={members} count={data.length} empty={t('permissions.noMembersYet')}>
        <ui.Table
          label={t('permissions.clientsInGroup')}
          columns={columns}
          rows={data}
          idOf={({ clientDatabaseId }) => clientDatabaseId}
          selection={[]}
          onSelect={() => {}}
        />
      </ui.ListState>
      {adding && (
        <AddMember
          group={group}
          onClose={() => setAdding(false)}
          onAdd={async ({ clientDatabaseId, uniqueId }, asked) => {
            const id =
              clientDatabaseId ?? databaseIdIn(await call('permissions:resolve-client-database-id', { uniqueId }));
            if (!id) throw new Error(t('serverGroups.noDbId'));
            await call('permissions:add-group-client', { groupId, clientDatabaseId: id, ...asked });
            await members.reload();
          }}
        />
      )}
    </section>
  );
}

interface AddMemberProps {
  group: string;
  onClose(): void;
  onAdd(who: { clientDatabaseId?: number; uniqueId?: string }, asked: Asked): Promise<void>;
}

function AddMember({ group, onClose, onAdd }: AddMemberProps) {
  const { t } = useI18n();
  const [databaseId, setDatabaseId] = useState('');
  const [uniqueId, setUniqueId] = useState('');
  const who = { clientDatabaseId: positiveInteger(databaseId), uniqueId: uniqueId.trim() || undefined };
  return (
    <ActionDialog
      title={t('permissions.addMemberTitle')}
      confirmLabel={t('permissions.addMember')}
      ready={Boolean(who.clientDatabaseId || who.uniqueId)}
      failureText={t('permissions.addMemberTitle')}
      written={`${databaseId || uniqueId} → ${group}`}
      act={(asked) => onAdd(who, asked)}
      onClose={onClose}
    >
      <p className="yorn-hint">{t('permissions.addMemberHint')}</p>
      <ui.TextField
        autoFocus
        inputMode="numeric"
        label={t('permissions.field.clientDbId')}
        placeholder={t('permissions.clientDbIdPlaceholder')}
        value={databaseId}
        onChange={setDatabaseId}
      />
      <span className="yorn-hint">{t('common.or')}</span>
      <ui.TextField
        label={t('permissions.uniqueId')}
        placeholder={t('permissions.identityUidPlaceholder')}
        value={uniqueId}
        onChange={setUniqueId}
      />
    </ActionDialog>
  );
}
