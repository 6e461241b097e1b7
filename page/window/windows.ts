// Which window this is, and how it hands things to the main window.
import { isOrvaneAvailable } from '../bridge';
import type { EventLogEntry, TreeNodeType } from '../contract';
import { randomText } from '../lib/numbers';
import { writeJson, writeSetting } from '../lib/settings';

export const hasRoute = () => location.hash !== '';
export const isMainWindow = () => isOrvaneAvailable() && !hasRoute();

/** What only the main window can show. */
export type Relayed =
  | { kind: 'event'; text: string; level: EventLogEntry['level'] }
  | { kind: 'select'; id: string; type: TreeNodeType; connectionId: string | null }
  | { kind: 'chat'; id: string; label?: string; connectionId: string | null }
  | { kind: 'recording' }
  | { kind: 'dialog'; flag: 'whisperListsDialogOpen' | 'echoTestOpen' };

const RELAY_KEY = 'orvane.relay';

/** The storage event carries the message, so it need not stay stored. */
export function relayToMainWindow(message: Relayed): void {
  writeJson(RELAY_KEY, { ...message, once: randomText(8) });
  writeSetting(RELAY_KEY, null);
}

export function onRelayed(take: (message: Relayed) => void): () => void {
  const listener = ({ key, newValue }: StorageEvent) => key === RELAY_KEY && newValue && take(JSON.parse(newValue));
  window.addEventListener('storage', listener);
  return () => window.removeEventListener('storage', listener);
}
