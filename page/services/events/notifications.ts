// For each kind of event the user chooses whether it is logged, flashes the window and shows on the desktop.
import { orvaneSend } from '../../bridge';
import { readFlag } from '../../lib/settings';
import { isMainWindow } from '../../window/windows';

/** The place in this list is the number in the setting's key. */
const EVENT_KINDS = [
  'poke',
  'poke-sent',
  'chat',
  'chat-sent',
  'view-enter',
  'view-enter-channel',
  'moved-kicked',
  'server-message',
  'server-closed',
  'connecting',
  'connected',
] as const;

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

const flashMainWindow = () => orvaneSend('app:flash-frame');

/** A click on it brings the main window to the front, and calls `lead` to show there what it is about. */
export async function showOsNotification(
  title: string,
  body: string,
  kind: EventKind,
  lead: (() => void) | null = null,
): Promise<void> {
  if (!isMainWindow()) return;
  if (shouldFlashOnEvent(kind)) flashMainWindow();
  if (!shouldNotifyOs(kind) || (document.hasFocus() && !shouldFlashOnEvent(kind))) return;
  try {
    if (Notification.permission === 'default') await Notification.requestPermission();
    if (Notification.permission !== 'granted') return;
    const plain = body.replace(/\[url(=[^[\]]*)?\]|\[\/url\]/gi, '');
    new Notification(title, { body: plain, silent: false }).onclick = lead;
  } catch {
    // A desktop without notifications.
  }
}
