import { useEffect, useMemo, useState } from 'react';
import type { ClientDbEntry } from '../../contract';
import { t } from '../../i18n';
import { exactNamePattern } from '../../lib/patterns';
import { clientNodes, ownNode, uniqueIdOf } from '../../services/tree/nodes';
import { askConfirm } from '../../ui/confirm';
import { openDialog } from '../../window/dialogs';
import { useAction } from '../../window/use-action';
import { useCompleted } from '../../window/use-completed';
import { useConnectionLoader } from '../../window/use-loader';

export interface Query {
  text: string;
  byUniqueId: boolean;
}

/** "%" stands for any text. Without it, servers find only those who are called just that. */
const patternOf = ({ text, byUniqueId }: Query) => (byUniqueId || text.includes('%') ? text : `%${text}%`);

/** All whom the server knows, or those who were searched for, and what can be done with them. */
export function useClientDb(query: Query | undefined) {
  const [selectedId, select] = useState<number>();
  const action = useAction('', { holdsWindow: true });
  const clients = useConnectionLoader(
    (call) =>
      query
        ? call('connection:find-client-db', { pattern: patternOf(query), byUniqueId: query.byUniqueId })
        : call('connection:list-client-db', {}),
    [query],
    { emptiesOnFailure: true },
  );
  const { call, visit, left } = clients.connection;
  const { data: tree } = useConnectionLoader((call) => call('connection:get-tree'));
  useEffect(() => select(undefined), [visit, query]);

  const known = useCompleted(clients.data, ({ clientDatabaseId }) =>
    call('connection:get-client-db-info', { clientDatabaseId }),
  );
  const rows = useMemo(
    () => [...new Map(known.toReversed().map((row) => [row.clientDatabaseId, row])).values()].reverse(),
    [known],
  );
  const online = useMemo(() => new Set(clientNodes(tree ?? []).map(uniqueIdOf)), [tree]);
  const isOnline = ({ uniqueId }: ClientDbEntry) => uniqueId !== '' && online.has(uniqueId);
  const selected = rows.find(({ clientDatabaseId }) => clientDatabaseId === selectedId);

  async function ban({ uniqueId, nickname }: ClientDbEntry) {
    const isSelf = uniqueId !== '' && uniqueId === uniqueIdOf(ownNode(tree ?? []));
    const title = t('moderation.ownBanTitle');
    if (isSelf && !(await askConfirm({ title, message: t('moderation.ownBan'), danger: true, signal: left }))) return;
    const whom = uniqueId ? { uid: uniqueId } : { name: exactNamePattern(nickname) };
    if (await action.run(() => call('connection:add-ban', { ...whom, reason: '', durationSeconds: 0 })))
      await openDialog('ban-list');
  }

  async function remove({ clientDatabaseId, nickname, uniqueId }: ClientDbEntry) {
    const message = t('clientDb.deleteConfirm', { name: nickname || uniqueId || clientDatabaseId });
    const confirmLabel = t('common.delete');
    if (!(await askConfirm({ title: t('clientDb.delete'), message, confirmLabel, danger: true, signal: left }))) return;
    await action.run(() => call('connection:delete-client-db', { clientDatabaseId }));
    await clients.reload();
  }

  const openPermissions = ({ clientDatabaseId }: ClientDbEntry) =>
    action.run(() => call('app:open-permission-editor-window', { tab: 'client', clientDatabaseId }));

  return { clients, rows, isOnline, selected, select, action, ban, remove, openPermissions };
}
