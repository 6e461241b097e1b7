// For each kind of event the user chooses whether it is logged, flashes the window and shows on the desktop.
import { orvaneSend } from '../../bridge';
import { EVENT_KINDS } from '../../contract/event-kinds';
import { readFlag } from '../../lib/settings';
import { isMainWindow } from '../../window/windows';

export type SettableEventKind = (typeof EVENT_KINDS)[number];
type EventKind = SettableEventKind | 'disconnect';
export type NotificationSwitch = 'notify' | 'focus' | 'log';

const ON_BY_DEFAULT: Record<NotificationSwitch, readonly EventKind[]> = {
  notify: ['poke', 'chat', 'server-message', 'server-closed', 'connected'],
  focus: ['poke'],
  log: EVENT_KINDS,
};

export function notificationSetting(kind: SettableEventKind, name: NotificationSwitch) {
  return {
    key: `orvane.settings.notifications.${EVENT_KINDS.indexOf(kind)}.${name}`,
    fallback: ON_BY_DEFAULT[name].includes(kind),
  };
}

const isOn = (name: NotificationSwitch) => (kind: EventKind) => {
  if (kind === 'disconnect') return true;
  const { key, fallback } = notificationSetting(kind, name);
  return readFlag(key, fallback);
};

const shouldNotifyOs = isOn('notify');
const shouldFlashOnEvent = isOn('focus');
export const shouldLogEvent = isOn('log');

const MOST_AT_ONCE = 10;
const AT_ONCE_MS = 10_000;
const told = new Map<EventKind, number[]>();

/** Whether the desktop may take one more: a server can have something to say a thousand times a second. */
function isTimely(kind: EventKind): boolean {
  const now = performance.now();
  const recent = (told.get(kind) ?? []).filter((time) => now - time < AT_ONCE_MS);
  const hasRoom = recent.length < MOST_AT_ONCE;
  told.set(kind, hasRoom ? [...recent, now] : recent);
  return hasRoom;
}

const flashMainWindow = () => orvaneSend('app:flash-frame');

/** A click on it brings the main window to the front, and calls `lead` to show there what it is about. */
export async function showOsNotification(
  title: string,
  body: string,
  kind: EventKind,
  lead: (() => void) | null = null,
): Promise<void> {
  if (!isMainWindow()) return;
  const flashes = shouldFlashOnEvent(kind);
  const notifies = shouldNotifyOs(kind) && (flashes || !document.hasFocus());
  if ((!flashes && !notifies) || !isTimely(kind)) return;
  if (flashes) flashMainWindow();
  if (!notifies) return;
  try {
    if (Notification.permission === 'default') await Notification.requestPermission();
    if (Notification.permission !== 'granted') return;
    const plain = body.replace(/\[url(=[^[\]]*)?\]|\[\/url\]/gi, '');
    new Notification(title, { body: plain, silent: false }).onclick = lead;
  } catch {
    // A desktop without notifications.
  }
}
