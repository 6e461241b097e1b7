import { useEffect, useState } from 'react';
import type { OfflineMessage, OfflineMessageSummary } from '../../contract';
import { t } from '../../i18n';
import * as ui from '../../ui';
import { OFFLINE_MESSAGES_COUNTED } from '../../store/told';
import { confirmRemoval } from '../../ui/confirm';
import { openDialog } from '../../window/dialogs';
import { tell } from '../../window/tell';
import { useConnectionLoader } from '../../window/use-loader';
import { ServerTable } from '../shared/ServerTable';
import { useTool } from './use-tool';

const REST_MS = 300;

interface LetterProps {
  of: ReturnType<typeof useConnectionLoader<OfflineMessage>>;
  busy: boolean;
  onDelete(): void;
}

function Letter({ of: { data: letter, error, connection }, busy, onDelete }: LetterProps) {
  if (error) return <ui.Notice kind="error">{error}</ui.Notice>;
  if (!letter) return <ui.EmptyState icon={<ui.Spinner />}>{t('common.loading')}</ui.EmptyState>;
  const { subject, senderName: name, senderUid: uid, timestamp, message } = letter;
  // In this window. From then on it stays with the server, whichever becomes active while the answer is written.
  const reply = () => openDialog('admin-tool', { mode: 'offlineMessageForm', uid, name, ...connection.at });
  return (
    <>
      <h2>{subject}</h2>
      <span className="yorn-hint">{`${t('adminTools.from')}: ${name} · ${ui.formatDate(timestamp)}`}</span>
      <p className="admin-letter is-selectable">{message}</p>
      <ui.Row>
        <ui.Button disabled={busy} onClick={reply}>
          <ui.LineIcon name="reply" /> {t('adminTools.reply')}
        </ui.Button>
        <ui.Button variant="danger" disabled={busy} onClick={onDelete}>
          {t('common.delete')}
        </ui.Button>
      </ui.Row>
    </>
  );
}

export function Inbox() {
  const { loaded, data, action, act } = useTool((call) => call('connection:list-offline-messages'));
  const { reload } = loaded;
  useEffect(() => {
    const timer = data?.some(({ incomplete }) => incomplete) && setTimeout(reload, REST_MS);
    return () => clearTimeout(timer || undefined);
  }, [data, reload]);
  const connectionId = loaded.connection.id;
  const [id, select] = useState<string>();
  const [opened, open] = useState<string>();
  const letter = useConnectionLoader((call) => call('connection:get-offline-message', { id: id! }), [id], {
    when: id !== undefined && id === opened,
  });
  // To ask for a message marks it as read. Those that the arrow keys only pass stay unread.
  useEffect(() => {
    const timer = setTimeout(() => open(id), REST_MS);
    return () => clearTimeout(timer);
  }, [id]);
  const [readHere, setReadHere] = useState<readonly string[]>([]);
  const messages = (data ?? []).map((message) => ({ ...message, read: message.read || readHere.includes(message.id) }));
  const unread = messages.filter(({ read }) => !read).length;

  useEffect(() => {
    if (data && connectionId) tell(OFFLINE_MESSAGES_COUNTED, { connectionId, unread });
  }, [data, connectionId, unread]);

  // Whoever opens a message has read it.
  const openedId = letter.data?.id;
  useEffect(() => {
    if (openedId) setReadHere((known) => [...known, openedId]);
  }, [openedId]);

  async function remove(id: string) {
    const name = messages.find((message) => message.id === id)?.subject ?? '';
    if (!(await confirmRemoval(t('common.deleteConfirm', { name }), loaded.connection.left))) return;
    if (await act((call) => call('connection:delete-offline-message', { id })))
      select((shown) => (shown === id ? undefined : shown));
  }

  const columns: ui.Column<OfflineMessageSummary>[] = [
    {
      id: 'subject',
      label: t('adminTools.subject'),
      value: ({ subject }) => subject,
      ownDirection: true,
      cell: ({ subject, read }) => (
        <>
          {!read && <span className="admin-unread" role="img" aria-label={t('adminTools.unread')} />}
          {read ? ui.lineOf(subject) : <strong>{ui.lineOf(subject)}</strong>}
        </>
      ),
    },
    { id: 'from', label: t('adminTools.from'), width: '120px', value: ({ senderName }) => senderName },
    {
      id: 'time',
      label: t('adminTools.time'),
      width: '130px',
      extra: true,
      value: ({ timestamp }) => timestamp,
      cell: ({ timestamp }) => ui.formatDate(timestamp, 'short'),
    },
    ui.buttonColumn('delete', t('common.delete'), ({ id }) => (
      <ui.RemoveButton
        label={t('common.delete')}
        disabled={action.busy}
        onClick={(event) => {
          event.stopPropagation(); // it need not be read for that
          void remove(id);
        }}
      />
    )),
  ];

  const total = messages.length;
  return (
    <ServerTable
      of={loaded}
      rows={messages}
      searchLabel={t('adminTools.search')}
      textsOf={({ senderName, subject }) => [senderName, subject]}
      action={action}
      detail={
        id !== undefined ? (
          <Letter of={letter} busy={action.busy} onDelete={() => remove(id)} />
        ) : (
          total > 0 && (
            <ui.EmptyState icon={<ui.LineIcon name="mail" size={28} />}>{t('adminTools.pickMessage')}</ui.EmptyState>
          )
        )
      }
      summary={(shown) =>
        unread > 0
          ? t('adminTools.inboxCount', { count: unread, total })
          : t('adminTools.count', { shown: shown.length, total })
      }
      empty={t('adminTools.noMessages')}
      label={t('adminTools.inbox')}
      columns={columns}
      idOf={({ id }) => id}
      selection={id === undefined ? [] : [id]}
      onSelect={([id]) => select(id)}
      onOpen={({ id }) => open(id)}
      sortedBy={{ column: 'time', descending: true }}
    />
  );
}
