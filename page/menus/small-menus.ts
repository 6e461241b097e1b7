// Menus whose caller acts on the answer.
import type { StatusBarDisplayPreferences, ViewPreferences } from '../contract';
import { t } from '../i18n';
import { UNTIL_ANSWERED } from '../lib/endings';
import { checkbox, entry, only, separator, showMenu } from './show';

export function showBookmarkMenu(connectOnStartup: boolean, x: number, y: number) {
  const items = [
    entry('bookmark.connect', t('context.bookmark.connect'), 'connect'),
    entry('bookmark.connectNewTab', t('context.bookmark.connectNewTab'), 'connect'),
    separator,
    checkbox('bookmark.toggleStartup', t('context.bookmark.connectOnStartup'), connectOnStartup),
    entry('bookmark.edit', t('context.bookmark.edit'), 'bookmark_edit_name'),
  ];
  return showMenu(items, x, y, UNTIL_ANSWERED);
}

export const showAccountMenu = (x: number, y: number) =>
  showMenu([entry('account.copyUid', t('action.copyUniqueId'), 'copy')], x, y, UNTIL_ANSWERED);

export function showPrivilegeKeyMenu(x: number, y: number, signal: AbortSignal) {
  const items = [
    entry('privilegeKey.copy', t('context.privilegeKey.copy'), 'copy'),
    separator,
    entry('privilegeKey.delete', t('context.privilegeKey.delete'), 'delete'),
  ];
  return showMenu(items, x, y, signal);
}

export function showPlaylistMenu(isCurrent: boolean, x: number, y: number, signal: AbortSignal) {
  const items = [
    entry('playlist.play', isCurrent ? t('context.playlist.replay') : t('context.playlist.play'), 'play'),
    entry('playlist.copyUrl', t('context.playlist.copyUrl'), 'copy'),
    separator,
    entry('playlist.delete', t('context.playlist.delete'), 'delete'),
  ];
  return showMenu(items, x, y, signal);
}

type FileAction = 'addToPlaylist' | 'download' | 'open' | 'rename' | 'delete';

export function showFileMenu(can: Partial<Record<FileAction, boolean>>, x: number, y: number, signal: AbortSignal) {
  const items = [
    ...only(can.addToPlaylist, entry('file.addToPlaylist', t('context.file.addToPlaylist'), 'play')),
    ...only(can.download, entry('file.download', t('context.file.download'), 'download')),
    ...only(can.open, entry('file.open', t('context.file.open'), 'folder')),
    ...only(can.rename, entry('file.rename', t('context.file.rename'), 'edit')),
    ...only(can.delete, separator, entry('file.delete', t('context.file.delete'), 'delete')),
  ];
  return showMenu(items, x, y, signal);
}

/** What a menu over a text is about. */
export interface Reading {
  selected: string;
  /** The address under the pointer. */
  link?: string;
}

const readingEntries = ({ selected, link }: Reading) => [
  ...only(
    link,
    entry('chat.openLink', t('context.chat.openLink'), 'urlcatcher'),
    entry('chat.copyLink', t('context.chat.copyLink'), 'copy'),
    separator,
  ),
  entry('chat.copy', t('context.chat.copy'), undefined, { enabled: selected.trim() !== '' }),
  entry('chat.selectAll', t('context.chat.selectAll')),
];

export function showReadOnlyChatMenu(reading: Reading, x: number, y: number) {
  return showMenu(readingEntries(reading), x, y, UNTIL_ANSWERED);
}

interface ChatMenuState extends Reading {
  canDeleteMessage: boolean;
  emoticons: boolean;
  lineMarkers: boolean;
  canClear: boolean;
  canClose: boolean;
  canCloseAll: boolean;
}

export function showChatMenu(chat: ChatMenuState, x: number, y: number, signal: AbortSignal) {
  const items = [
    ...readingEntries(chat),
    ...only(chat.canDeleteMessage, entry('chat.deleteMessage', t('context.chat.deleteMessage'))),
    separator,
    checkbox('chat.toggle.emoticons', t('context.chat.showEmoticons'), chat.emoticons),
    checkbox('chat.toggle.lineMarkers', t('context.chat.showLineMarkers'), chat.lineMarkers),
    separator,
    entry('chat.clear', t('context.chat.clear'), undefined, { enabled: chat.canClear }),
    entry('chat.close', t('context.chat.close'), undefined, { enabled: chat.canClose }),
    entry('chat.closeAll', t('context.chat.closeAll'), undefined, { enabled: chat.canCloseAll }),
  ];
  return showMenu(items, x, y, signal);
}

type Editing = 'undo' | 'redo' | 'cut' | 'copy' | 'paste';

export function showTextFieldMenu(can: Record<Editing, boolean>, x: number, y: number) {
  const items = [
    entry('edit.undo', t('context.edit.undo'), undefined, { enabled: can.undo }),
    entry('edit.redo', t('context.edit.redo'), undefined, { enabled: can.redo }),
    separator,
    entry('edit.cut', t('context.edit.cut'), undefined, { enabled: can.cut }),
    entry('edit.copy', t('context.edit.copy'), undefined, { enabled: can.copy }),
    entry('edit.paste', t('context.edit.paste'), undefined, { enabled: can.paste }),
    separator,
    entry('edit.selectAll', t('context.edit.selectAll')),
  ];
  return showMenu(items, x, y, UNTIL_ANSWERED);
}

export function showStatusBarMenu(shown: StatusBarDisplayPreferences, x: number, y: number) {
  const items = [
    checkbox('status.toggle.nickname', t('context.status.showNickname'), shown.nickname),
    checkbox('status.toggle.identity', t('context.status.showIdentity'), shown.identity),
    checkbox('status.toggle.ping', t('context.status.showPing'), shown.ping),
    checkbox('status.toggle.connectionQuality', t('context.status.showConnectionQuality'), shown.connectionQuality),
    checkbox('status.toggle.serverAddress', t('context.status.showServerAddress'), shown.serverAddress),
  ];
  return showMenu(items, x, y, UNTIL_ANSWERED);
}

export function showViewMenu(view: ViewPreferences, x: number, y: number) {
  const items = [
    checkbox('view.toggle.toolbar', t('context.view.toolbar'), view.showToolbar),
    checkbox('view.toggle.serverTabs', t('context.view.serverTabs'), view.showServerTabs),
    checkbox('view.toggle.statusBar', t('context.view.statusBar'), view.showStatusBar),
    checkbox('view.toggle.channelTreePopout', t('context.view.channelTreePopout'), view.channelTreePoppedOut),
    entry('view.hideMainWindow', t('context.view.hideMain'), 'minimize_button', { enabled: view.channelTreePoppedOut }),
    checkbox('view.toggle.infoPanel', t('context.view.infoPanel'), view.showInfoPanel),
    checkbox('view.toggle.hostBanner', t('context.view.hostBanner'), view.showHostBanner),
    checkbox('view.toggle.masterVolume', t('context.view.masterVolume'), view.showMasterVolume),
    checkbox('view.toggle.seasonalEffects', t('context.view.seasonalEffects'), view.showSeasonalEffects),
  ];
  return showMenu(items, x, y, UNTIL_ANSWERED);
}
