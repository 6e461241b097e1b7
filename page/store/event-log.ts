// The event log and the toast line.
import { errorText } from '../bridge/errors';
import type { EventLogEntry } from '../contract';
import { t } from '../i18n';
import { randomText } from '../lib/numbers';
import { viewPreferences } from '../services/appearance/view-preferences';
import { SERVER_CHAT } from '../services/chat/chat-ids';
import { firstClientIn } from '../services/chat-text/links';
import { isPokeIgnored } from '../services/contacts/rules';
import { shouldLogEvent, showOsNotification } from '../services/events/notifications';
import { tell } from '../window/tell';
import { OUTCOME } from '../window/use-action';
import { hasRoute } from '../window/windows';
import { get, set, titleOn } from './access';
import { LOGGED } from './told';

type Level = EventLogEntry['level'];

const KEPT_EVENTS = 200;
const TOAST_MS = 3200;
let toastTimer: number | undefined;

export const eventLogSlice = {
  /** Newest first. */
  eventLog: [] as EventLogEntry[],
  uiToast: null as string | null,
  pushLocalEvent,
  pushError,
  showToast,
};

/** In the log alone, and not in the server's chat, where one would answer it. */
export function logLocally(text: string, level: Level = 'info'): EventLogEntry {
  const timestamp = Date.now();
  const entry = { id: `local-${timestamp}-${randomText(5)}`, timestamp, text, level };
  prepend(entry);
  return entry;
}

/** Only the main window has a log: another window shows the text as a toast and passes it on. */
export function pushLocalEvent(text: string, level: Level = 'info'): void {
  const { id, timestamp } = logLocally(text, level);
  const { activeChatChannelId, activeConnectionId, chatMessages } = get();
  // The log is hidden along with the info panel.
  if (hasRoute() || (level !== 'info' && !viewPreferences.read().showInfoPanel)) showToast(text);
  if (hasRoute()) {
    tell(LOGGED, { text, level });
  } else if (activeChatChannelId === SERVER_CHAT) {
    const connectionId = activeConnectionId ?? undefined;
    const line = { id: `slog-local-${id}`, channelId: SERVER_CHAT, timestamp, author: 'System', text, level };
    set({ chatMessages: [...chatMessages, { ...line, system: true, connectionId }] });
  }
}

window.addEventListener(OUTCOME, (event) => {
  pushLocalEvent((event as CustomEvent<string>).detail, 'error');
});

/** `about` names whom or what it was done to: a refusal doesn't. */
export function pushError(error: unknown, about?: string): void {
  const text = errorText(error);
  // With the permission that it failed on, a refusal has just come from the back end.
  const [newest] = get().eventLog;
  const isLogged = newest?.text.startsWith(`${text} (`) && Date.now() - newest.timestamp < 2000;
  if (!isLogged) pushLocalEvent(about ? `${about} — ${text}` : text, 'error');
  else if (!viewPreferences.read().showInfoPanel) showToast(text);
}

export function showToast(text: string, duration = TOAST_MS): void {
  if (!text.trim()) return;
  set({ uiToast: text });
  clearTimeout(toastTimer);
  toastTimer = window.setTimeout(() => set({ uiToast: null }), duration);
}

/** As a rule others come and go. */
const isPassing = ({ id, level, kind }: EventLogEntry) =>
  level === 'info' && kind !== 'poke' && !id.startsWith('local-');

/**
 * The clock was read in the core for some, and later here for others: they stand as they have come. On a busy server
 * passing ones would push out all else within seconds: they leave first, as long as they are the most.
 */
function prepend(entry: EventLogEntry): void {
  const timestamp = Math.max(entry.timestamp, get().eventLog[0]?.timestamp ?? 0);
  const eventLog = [{ ...entry, timestamp }, ...get().eventLog];
  const areMost = eventLog.filter(isPassing).length > KEPT_EVENTS / 2;
  if (eventLog.length > KEPT_EVENTS) eventLog.splice(areMost ? eventLog.findLastIndex(isPassing) : -1, 1);
  set({ eventLog });
}

export function takeEventLogEntry(entry: EventLogEntry): void {
  const { kind } = entry;
  if (kind === 'poke' && isPokeIgnored(firstClientIn(entry.text)?.uid)) return;
  if (kind && !shouldLogEvent(kind)) return;
  const tab = get().connections.find(({ visit }) => visit === entry.visit);
  prepend({ ...entry, server: tab?.label });
  // A poke has an event of its own, which notifies.
  if (kind && kind !== 'poke')
    void showOsNotification(titleOn(tab, t('settings.notifications.colEvent')), entry.text, kind);
}
