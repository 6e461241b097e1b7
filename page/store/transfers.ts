// What is on its way, and would be lost: files, in whichever window they were chosen, and messages.
import type { EventArgument } from '../contract';
import { t } from '../i18n';
import { UNTIL_ANSWERED } from '../lib/endings';
import { askConfirm } from '../ui/confirm';
import { unreadPeople } from './unread';

type Transfer = EventArgument<'connection:on-file-transfer-progress'>;

const MOST_NAMED = 4;
/** Of several files, the next one begins a moment after the last. */
const BETWEEN_MS = 1000;

const transfers = new Map<number, Transfer>();
const messages = new Set<{ connectionId?: string; words: string }>();

/** Until the server has it, or hasn't taken it. */
export async function untilSent(
  connectionId: string | undefined,
  words: string,
  sent: Promise<unknown>,
): Promise<void> {
  const message = { connectionId, words };
  messages.add(message);
  await sent.finally(() => messages.delete(message));
}

export function takeTransfer(transfer: Transfer): void {
  transfers.set(transfer.id, transfer);
  if (transfer.status !== 'running') setTimeout(() => transfers.delete(transfer.id), BETWEEN_MS);
}

function named(title: string, names: string[]): string[] {
  const shown = names.length > MOST_NAMED ? [...names.slice(0, MOST_NAMED), '…'] : names;
  return names.length > 0 ? [`${title} ${shown.join(', ')}`] : [];
}

/** Names those that end with that connection, or with all, and whose words nobody has read; "" when there are none. */
export function brokenOff(connectionId?: string): string {
  const isMeant = (one: { connectionId?: string }) => !connectionId || one.connectionId === connectionId;
  const known = [...transfers.values()].filter(isMeant);
  const running = known.filter(({ status }) => status === 'running');
  const files = running.length > 0 ? running : known;
  return [
    ...named(
      t('desktop.closeConfirmTransfers'),
      files.map(({ name }) => name),
    ),
    ...named(
      t('desktop.closeConfirmTexts'),
      [...messages].filter(isMeant).map(({ words }) => words),
    ),
    ...named(t('desktop.closeConfirmUnread'), unreadPeople(connectionId)),
  ].join('\n');
}

export function confirmLeaving(connectionId?: string): Promise<boolean> {
  const title = t('tabs.disconnectTitle');
  const message = brokenOff(connectionId);
  return askConfirm({ title, message, confirmLabel: title, danger: true, signal: UNTIL_ANSWERED });
}
