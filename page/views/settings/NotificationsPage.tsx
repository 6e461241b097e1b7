import { useState } from 'react';
import { t } from '../../i18n';
import { useStoredFlag, writeSetting } from '../../lib/settings';
import {
  notificationSetting,
  type NotificationSwitch,
  type SettableEventKind,
} from '../../services/events/notifications';
import { Checkbox, EmptyState, matchesSearch, SearchField } from '../../ui';
import { entriesOf, type Page } from './page';
import { Group } from './rows';

/** By group, each kind of event with its label. */
const EVENTS: Record<string, Partial<Record<SettableEventKind, string>>> = {
  messages: {
    poke: 'pokeReceived',
    'poke-sent': 'pokeSent',
    chat: 'privateMessageReceived',
    'chat-sent': 'privateMessageSent',
  },
  view: {
    'view-enter': 'clientEnteredView',
    'view-enter-channel': 'clientEnteredViewAndChannel',
    'moved-kicked': 'clientMovedOrKicked',
  },
  server: { 'server-message': 'serverMessageSent', 'server-closed': 'serverClosed' },
  connection: { connecting: 'connecting', connected: 'connected' },
};
const COLUMNS = Object.entries({ focus: 'colFocus', notify: 'colNotify', log: 'colLog' });

function Cell({ kind, column, label }: { kind: string; column: string; label: string }) {
  const { key, fallback } = notificationSetting(kind as SettableEventKind, column as NotificationSwitch);
  return (
    <td>
      <Checkbox
        label={<span className="yorn-screen-reader-only">{label}</span>}
        checked={useStoredFlag(key, fallback)}
        onChange={(on) => writeSetting(key, on)}
      />
    </td>
  );
}

function NotificationsPage() {
  const text = (name: string) => t(`settings.notifications.${name}`);
  const [filter, setFilter] = useState('');
  const groups = Object.entries(EVENTS)
    .map(([group, events]) => ({
      title: text(`group.${group}`),
      rows: Object.entries(events).filter(([, label]) => matchesSearch(filter, text(label), text(`group.${group}`))),
    }))
    .filter(({ rows }) => rows.length > 0);

  return (
    <Group title={text('events')} description={text('eventsDescription')}>
      <SearchField label={text('filterPlaceholder')} value={filter} onChange={setFilter} />
      <table className="settings-notifications">
        <thead>
          <tr>
            <th scope="col">{text('colEvent')}</th>
            {COLUMNS.map(([column, heading]) => (
              <th key={column} scope="col">
                {text(heading)}
              </th>
            ))}
          </tr>
        </thead>
        {groups.map(({ title, rows }) => (
          <tbody key={title}>
            <tr className="group-start">
              <th className="settings-caption" scope="rowgroup" colSpan={4}>
                {title}
              </th>
            </tr>
            {rows.map(([kind, label]) => (
              <tr key={kind} className="settings-row">
                <th className="settings-row-label" scope="row">
                  {text(label)}
                </th>
                {COLUMNS.map(([column, heading]) => (
                  <Cell key={column} kind={kind} column={column} label={`${text(label)}: ${text(heading)}`} />
                ))}
              </tr>
            ))}
          </tbody>
        ))}
      </table>
      {groups.length === 0 && <EmptyState>{text('empty')}</EmptyState>}
    </Group>
  );
}

export const notificationsPage: Page = {
  id: 'notifications',
  icon: 'M5.5 8a4.5 4.5 0 0 1 9 0c0 3.5 1.5 5.5 1.5 5.5H4S5.5 11.5 5.5 8zM8.5 16.5h3',
  entries: [
    { label: 'settings.notifications.events', hint: 'settings.notifications.eventsDescription' },
    ...entriesOf('notifications', 'events', ...Object.values(EVENTS).flatMap(Object.values)).slice(1),
  ],
  View: NotificationsPage,
};
