// For each kind of event the user chooses whether it is logged, flashes the window and shows on the desktop.
import { orvaneSend } from '../../bridge';
import { t } from '../../i18n';
import englishLog from '../../i18n/catalogs/en/log.json';
import { readFlag } from '../../lib/settings';
import { replacePairs, type Tag } from '../../lib/tags';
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

// Log lines come as plain text. The first rule whose patterns all match decides. The rules know German and English.
const RULES: [EventKind, ...RegExp[]][] = [
  ['poke', /anstups|poke|angestupst/],
  ['chat', /private nachricht|whisper|flüster/],
  ['server-closed', /server.*(geschlossen|shutdown|stopped)/],
  ['server-message', /servernachricht|server message|broadcast/],
  ['connected', /erfolgreich verbunden|connected as|verbunden als|connection established/],
  ['connecting', /versuche.*zu verbinden|connecting|verbinde/],
  ['moved-kicked', /gekickt|kicked|gebannt|banned|verschoben|moved/],
  ['view-enter-channel', /betritt|joined|enter|kommt/, /channel/],
  [
    'view-enter',
    /betritt|joined|enter|sichtbar|appears|\berschien\b|\bappeared (in|from|to)|hat sich mit.*verbunden|\bconnected to/,
  ],
  ['disconnect', /getrennt|disconnected|timeout|verbindung fehlgeschlagen/],
];

// What happened stands at a line's beginning. Some rules need time by the square of the length.
const MOST_READ = 2000;

export function classifyEventLogText(text: string): EventKind | undefined {
  const line = wordsOf(text.slice(0, MOST_READ));
  const words = inEnglish(line) ?? line;
  return RULES.find(([, ...patterns]) => patterns.every((pattern) => pattern.test(words)))?.[0];
}

/** A linked name says nothing about the event: somebody called "Pokerface" pokes nobody by arriving. */
function wordsOf(text: string): string {
  const isClient = ({ name, rest }: Tag) => name === 'url' && rest.startsWith('=client:');
  return replacePairs(text.toLowerCase(), isClient, () => '').replace(/\{(name|invoker)\}/g, '');
}

/** What the catalog says in English where it has the line's text, whatever stands in the placeholders. */
function inEnglish(line: string): string | undefined {
  let [most, best] = [0, ''];
  for (const [key, english] of Object.entries(englishLog)) {
    const share = key.endsWith('Label') ? 0 : shareOf(t(key), line);
    if (share > most) [most, best] = [share, english];
  }
  return best ? wordsOf(best) : undefined;
}

/** How many letters of the line come from this text of the catalog. No pattern: others write parts of the line. */
function shareOf(text: string, line: string): number {
  const [start, ...pieces] = wordsOf(text).split(/\{\w+\}/);
  let end = start.length;
  const holds = (piece: string) => {
    const at = line.indexOf(piece, end);
    end = at + piece.length;
    return at >= 0;
  };
  return line.startsWith(start) && pieces.every(holds) ? start.length + pieces.join('').length : 0;
}

const flashMainWindow = () => orvaneSend('app:flash-frame');

export async function showOsNotification(title: string, body: string, kind: EventKind): Promise<void> {
  if (!isMainWindow()) return;
  if (shouldFlashOnEvent(kind)) flashMainWindow();
  if (!shouldNotifyOs(kind) || (document.hasFocus() && !shouldFlashOnEvent(kind))) return;
  try {
    if (Notification.permission === 'default') await Notification.requestPermission();
    if (Notification.permission !== 'granted') return;
    new Notification(title, { body: body.replace(/\[url(=[^[\]]*)?\]|\[\/url\]/gi, ''), silent: false });
  } catch {
    // A desktop without notifications.
  }
}
