import { useState } from 'react';
import type { ComplaintEntry } from '../../contract';
import { t } from '../../i18n';
import { Button, buttonColumn, Checkbox, type Column, formatCount, formatDate, lineOf, RemoveButton } from '../../ui';
import { confirmRemoval } from '../../ui/confirm';
import { ServerTable } from '../shared/ServerTable';
import type { ToolProps } from './AdminToolWindow';
import { useTool } from './use-tool';

/** Servers tell nobody of a new one. */
const RENEWED = { everyMs: 30_000 };

const idOf = ({ targetDatabaseId, fromDatabaseId }: ComplaintEntry) => `${targetDatabaseId} ${fromDatabaseId}`;

const isAnotherAbout = (one: ComplaintEntry) => (other: ComplaintEntry) =>
  other.targetDatabaseId === one.targetDatabaseId && other.fromDatabaseId !== one.fromDatabaseId;

/** Two people may have the same name. */
const BY_TARGET = {
  of: ({ targetDatabaseId }: ComplaintEntry) => targetDatabaseId,
  titleOf: (complaints: readonly ComplaintEntry[]) => `${complaints[0].targetName} (${formatCount(complaints.length)})`,
};

export function Complaints({ target }: ToolProps) {
  const of = target.db ? { targetDatabaseId: target.db } : {};
  const { loaded, data = [], action, act } = useTool((call) => call('connection:list-complaints', of), [], RENEWED);
  const [selection, select] = useState<string[]>([]);
  const [groups, setGroups] = useState(false);

  const isSureAbout = (name: string) => confirmRemoval(t('common.deleteConfirm', { name }), loaded.connection.left);

  async function remove({ targetDatabaseId, fromDatabaseId, targetName, message }: ComplaintEntry) {
    if (await isSureAbout(`${targetName}: ${message}`))
      await act((call) => call('connection:delete-complaint', { targetDatabaseId, fromDatabaseId }));
  }

  async function removeAll(targetDatabaseId: number) {
    const about = data.filter((complaint) => complaint.targetDatabaseId === targetDatabaseId);
    if (!(await isSureAbout(`${t('adminTools.complaints')}: ${BY_TARGET.titleOf(about)}`))) return;
    await act(async (call) => {
      // What has come in since the list was loaded, nobody has read.
      const known = new Set(about.map(idOf));
      const now = await call('connection:list-complaints', { targetDatabaseId });
      if (!now.some((complaint) => complaint.targetDatabaseId === targetDatabaseId && !known.has(idOf(complaint))))
        return call('connection:delete-complaints', { targetDatabaseId });
      for (const { fromDatabaseId } of about)
        await call('connection:delete-complaint', { targetDatabaseId, fromDatabaseId });
    });
  }

  const columns: Column<ComplaintEntry>[] = [
    { id: 'target', label: t('adminTools.target'), width: 'minmax(0, 1fr)', value: ({ targetName }) => targetName },
    { id: 'from', label: t('adminTools.from'), width: 'minmax(0, 1fr)', value: ({ fromName }) => fromName },
    {
      id: 'reason',
      label: t('adminTools.reason'),
      width: 'minmax(0, 2fr)',
      ownDirection: true,
      cell: ({ message }) => <span title={message}>{lineOf(message)}</span>,
    },
    {
      id: 'time',
      label: t('adminTools.time'),
      width: '176px',
      extra: true,
      value: ({ timestamp }) => timestamp,
      cell: ({ timestamp }) => formatDate(timestamp),
    },
    buttonColumn('delete', t('common.delete'), (complaint) => (
      <RemoveButton label={t('common.delete')} disabled={action.busy} onClick={() => remove(complaint)} />
    )),
  ];

  const chosen = data.find((complaint) => idOf(complaint) === selection[0]);
  return (
    <ServerTable
      of={loaded}
      rows={data}
      searchLabel={t('adminTools.search')}
      textsOf={({ targetName, fromName, message }) => [targetName, fromName, message]}
      action={action}
      toolbar={
        <>
          <Checkbox label={t('adminTools.groupByTarget')} checked={groups} onChange={setGroups} />
          {target.db && (
            <Button variant="danger" disabled={action.busy || data.length === 0} onClick={() => removeAll(target.db!)}>
              {t('adminTools.deleteAll')}
            </Button>
          )}
        </>
      }
      detail={
        chosen && (
          <>
            <h2>{chosen.targetName}</h2>
            <p className="admin-letter is-selectable">{chosen.message}</p>
            <span className="yorn-hint">
              {`${t('adminTools.from')}: ${chosen.fromName} · ${formatDate(chosen.timestamp)}`}
            </span>
            {data.some(isAnotherAbout(chosen)) && (
              <Button variant="danger" disabled={action.busy} onClick={() => removeAll(chosen.targetDatabaseId)}>
                {t('adminTools.deleteAllAbout', { name: chosen.targetName })}
              </Button>
            )}
          </>
        )
      }
      empty={t('adminTools.noComplaints')}
      emptyHint={t('adminTools.noComplaintsHint')}
      label={t('adminTools.complaints')}
      columns={columns}
      idOf={idOf}
      selection={selection}
      onSelect={select}
      sortedBy={{ column: 'time', descending: true }}
      groups={groups ? BY_TARGET : undefined}
    />
  );
}
