// The files that are on their way, in whichever window they were chosen.
import type { EventArgument } from '../contract';
import { t } from '../i18n';
import { UNTIL_ANSWERED } from '../lib/endings';
import { askConfirm } from '../ui/confirm';

type Transfer = EventArgument<'connection:on-file-transfer-progress'>;

const MOST_NAMED = 4;
/** Of several files, the next one begins a moment after the last. */
const BETWEEN_MS = 1000;

const transfers = new Map<number, Transfer>();

export function takeTransfer(transfer: Transfer): void {
  transfers.set(transfer.id, transfer);
  if (transfer.status !== 'running') setTimeout(() => transfers.delete(transfer.id), BETWEEN_MS);
}

/** Names those that end with that connection, or with all; "" when there are none. */
export function brokenOff(connectionId?: string): string {
  const known = [...transfers.values()].filter((one) => !connectionId || one.connectionId === connectionId);
  const running = known.filter(({ status }) => status === 'running');
  const lost = running.length > 0 ? running : known;
  const names = lost.slice(0, MOST_NAMED).map(({ name }) => name);
  if (lost.length > MOST_NAMED) names.push('…');
  return lost.length > 0 ? `${t('desktop.closeConfirmTransfers')} ${names.join(', ')}` : '';
}

export function confirmLeaving(connectionId?: string): Promise<boolean> {
  const title = t('tabs.disconnectTitle');
  const message = brokenOff(connectionId);
  return askConfirm({ title, message, confirmLabel: title, danger: true, signal: UNTIL_ANSWERED });
}
