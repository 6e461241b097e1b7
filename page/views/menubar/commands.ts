// What menu entries and their shortcuts do.
import { orvaneInvoke } from '../../bridge';
import { errorText, isMissingPermissionError } from '../../bridge/errors';
import type { Bookmark, PermissionEditorTab } from '../../contract';
import { t } from '../../i18n';
import { mainKeyOf } from '../../lib/keys';
import { showBookmarkMenu } from '../../menus/small-menus';
import { mainStore } from '../../store';
import { here, isConnected } from '../../store/access';
import { draftPlaceAt } from '../../store/drafts';
import { serverLeft } from '../../store/endings';
import { openDialog } from '../../window/dialogs';
import { prompt } from '../../window/prompt';

export const openSettings = (page?: string) => orvaneInvoke('app:open-settings-window', { page });
const openPermissionEditor = (tab: PermissionEditorTab) =>
  isConnected() && orvaneInvoke('app:open-permission-editor-window', { tab, ...here() });

/** Ctrl+D is not among them: it is the hotkey "disconnect", and a second handler would close two tabs. */
export const SHORTCUTS = {
  'Ctrl+S': () => orvaneInvoke('app:open-connect-window'),
  'Ctrl+Shift+L': () => orvaneInvoke('app:open-server-list-window'),
  'Ctrl+Q': () => orvaneInvoke('app:quit'),
  'Ctrl+B': () => openDialog('favorites'),
  'Ctrl+I': () => orvaneInvoke('app:open-profiles-window'),
  'Ctrl+L': () => openDialog('client-log'),
  'Alt+P': () => openSettings(),
  'Ctrl+F1': () => openPermissionEditor('groups-server'),
  'Ctrl+F2': () => openPermissionEditor('client'),
  'Ctrl+F3': () => openPermissionEditor('channel'),
  'Ctrl+F4': () => openPermissionEditor('groups-channel'),
};
export type Shortcut = keyof typeof SHORTCUTS;

export function shortcutOf(event: KeyboardEvent): Shortcut | undefined {
  const held = `${event.ctrlKey ? 'Ctrl+' : ''}${event.altKey ? 'Alt+' : ''}${event.shiftKey ? 'Shift+' : ''}`;
  const name = held + mainKeyOf(event).toUpperCase();
  return name in SHORTCUTS ? (name as Shortcut) : undefined;
}

export function shortcutText(shortcut: string): string {
  const key = shortcut.split('+').at(-1);
  if (shortcut.startsWith('Ctrl+Shift+')) return t('menu.shortcut.ctrlShift', { key });
  return shortcut.startsWith('Ctrl+') ? t('menu.shortcut.ctrl', { key }) : shortcut;
}

export async function runReporting(run: () => unknown): Promise<void> {
  try {
    await run();
  } catch (error) {
    mainStore().pushError(error);
  }
}

/** A refusal names the permission that the user lacks. */
const refusalText = (permission: string, error: unknown) =>
  isMissingPermissionError(error) ? t('event.missingPermission', { permission }) : errorText(error);

export function needing(permission: string, asked: Promise<unknown>): Promise<unknown> {
  return asked.catch((error) => mainStore().pushLocalEvent(refusalText(permission, error), 'warn'));
}

export async function requestTalkPower(): Promise<void> {
  const at = here();
  await prompt({
    title: t('menu.self.requestTalkPower'),
    label: t('menu.self.talkPowerMessage'),
    allowEmpty: true,
    maxLength: 2000,
    place: draftPlaceAt(at, 'talk-power'),
    signal: serverLeft(),
    send: (message, asked) =>
      orvaneInvoke('connection:request-talk-power', { message, ...at, ...asked }).catch((error) => {
        throw new Error(refusalText('b_client_request_talker', error));
      }),
  });
}

export async function offerBookmarkMenu(bookmark: Bookmark, x: number, y: number): Promise<void> {
  const chosen = await showBookmarkMenu(Boolean(bookmark.connectOnStartup), x, y);
  const { connectBookmark, saveBookmark } = mainStore();
  const { lastUsed: _, ...kept } = bookmark;
  if (chosen === 'bookmark.connect') await connectBookmark(bookmark);
  if (chosen === 'bookmark.connectNewTab') await connectBookmark(bookmark, { newTab: true });
  if (chosen === 'bookmark.toggleStartup') await saveBookmark({ ...kept, connectOnStartup: !kept.connectOnStartup });
  if (chosen === 'bookmark.edit') await openDialog('favorites', { focus: bookmark.id });
}
