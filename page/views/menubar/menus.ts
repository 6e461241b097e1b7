// The menus. Each is built when it opens, from what is true then.
import { orvaneInvoke } from '../../bridge';
import type { MenuItem } from '../../contract/context-menu';
import { t } from '../../i18n';
import { ADDRESSES } from '../../lib/build';
import { askForOwnNickname } from '../../menus/client-actions';
import { isAllowed, ownPermissions } from '../../menus/permissions';
import { only, separator } from '../../menus/show';
import { runViewEntry, viewPreferences } from '../../services/appearance/view-preferences';
import { bindingOf } from '../../services/keymap/hotkeys';
import { displayBinding } from '../../services/keymap/shown';
import { hasFlag, nicknameOf, ownNode } from '../../services/tree/nodes';
import { type MainStore } from '../../store';
import { here, isConnected } from '../../store/access';
import { unreadHere } from '../../store/offline-messages';
import * as sounds from '../../store/sounds';
import {
  activeAudioProfile,
  audioProfileName,
  applyAudioProfile,
  audioProfiles,
} from '../../voice-control/audio-profiles';
import { type DialogName, openDialog } from '../../window/dialogs';
import * as commands from './commands';

export interface Entry extends MenuItem {
  run?(): unknown;
  onMiddleClick?(): unknown;
  onRightClick?(x: number, y: number): unknown;
  submenu?: Entry[];
}

function item(label: string, icon: string, run?: () => unknown, more?: Entry): Entry {
  return { label, icon: icon ? `client-${icon}` : undefined, run, ...more };
}

function withShortcut(label: string, icon: string, shortcut: commands.Shortcut, more?: Entry): Entry {
  return item(`${label}\t${commands.shortcutText(shortcut)}`, icon, commands.SHORTCUTS[shortcut], more);
}

const checked = (on: unknown): Entry => ({ type: 'checkbox', checked: Boolean(on) });
const connected = (gate?: string): Entry => ({ enabled: isConnected() && isAllowed(ownPermissions(), gate) });
const orNothing = <T>(asked: Promise<T>) => asked.catch(() => null);

function connectionsMenu(store: MainStore): Entry[] {
  const busy = { enabled: store.connections.length > 0 || !['disconnected', 'error'].includes(store.connectionState) };
  const key = bindingOf('disconnect');
  const disconnect = t('menu.connections.disconnect') + (key && key !== 'dead' ? `\t${displayBinding(key)}` : '');
  return [
    withShortcut(t('menu.connections.connect'), 'connect', 'Ctrl+S'),
    withShortcut(t('menu.connections.serverList'), 'weblist', 'Ctrl+Shift+L'),
    item(disconnect, 'disconnect', () => store.disconnect(), busy),
    item(t('menu.connections.disconnectAll'), 'disconnect', store.disconnectAll, busy),
    separator,
    withShortcut(t('menu.connections.quit'), 'close_button', 'Ctrl+Q'),
  ];
}

/** In the menu; the bookmarks' window has them all. */
const MOST_BOOKMARKS = 500;

function bookmarksMenu(store: MainStore): Entry[] {
  return [
    item(t('menu.bookmarks.add'), 'bookmark_add', store.addCurrentServerBookmark, connected()),
    withShortcut(t('menu.bookmarks.manage'), 'bookmark_manager', 'Ctrl+B'),
    separator,
    ...store.bookmarks.slice(0, MOST_BOOKMARKS).map((bookmark) =>
      item(bookmark.label, 'bookmark', () => store.connectBookmark(bookmark), {
        enabled: store.connectionState !== 'connecting',
        onMiddleClick: () => store.connectBookmark(bookmark, { newTab: true }),
        onRightClick: (x, y) => commands.offerBookmarkMenu(bookmark, x, y),
      }),
    ),
  ];
}

function audioProfileEntries(store: MainStore): Entry[] {
  const profiles = audioProfiles();
  const active = activeAudioProfile(store.voiceState);
  return profiles.map((profile) => {
    const name = audioProfileName(profile);
    const label =
      profile === active ? t('menu.self.audioProfileActive', { name }) : t('menu.self.audioProfile', { name });
    return item(label, 'activate_microphone', () => applyAudioProfile(profile));
  });
}

function soundPackEntries(): Entry[] {
  const choose = (id: string) => sounds.setSelectedSoundPackId(id).then(() => sounds.playSound('sound.test'));
  return [
    ...sounds
      .listSoundPacks()
      .map(({ id, name }) => item(name || id, '', () => choose(id), checked(id === sounds.getSelectedSoundPackId()))),
    separator,
    item(t('menu.self.soundPackFolder'), 'selectfolder', sounds.openSoundPackFolder),
    item(t('menu.self.soundPackManage'), 'settings', () => commands.openSettings('sounds')),
  ];
}

function selfMenu(store: MainStore): Entry[] {
  const own = ownNode(store.tree);
  const at = here(); // the menu stays open while another server comes to the front
  const isCommander = hasFlag(own, 'channel-commander');
  const toggleCommander = () =>
    commands.needing(
      'b_client_use_channel_commander',
      orvaneInvoke('connection:set-own-channel-commander', { enabled: !isCommander, ...at }),
    );
  const cancelRequest = () =>
    commands.needing(
      'b_client_request_talker',
      orvaneInvoke('connection:request-talk-power', { enabled: false, ...at }),
    );
  const rename = () =>
    askForOwnNickname({
      title: t('menu.self.changeNickname'),
      label: t('menu.self.changeNicknamePrompt'),
      initialValue: own && nicknameOf(own),
    });
  const count = unreadHere(store);
  const inbox = count > 0 ? t('menu.self.offlineInboxCount', { count }) : t('menu.self.offlineInbox');
  const online = connected();
  return [
    ...audioProfileEntries(store),
    item(t('menu.self.hotkeyProfile'), 'hotkeys', () => commands.openSettings('keymap')),
    item(t('menu.self.soundPack'), 'soundpack', undefined, { submenu: soundPackEntries() }),
    separator,
    item(t('menu.self.channelCommander'), 'player_commander_on', toggleCommander, {
      ...online,
      ...checked(isCommander),
    }),
    item(t('menu.self.requestTalkPower'), 'talk_power_request', commands.requestTalkPower, online),
    item(t('menu.self.cancelTalkPowerRequest'), 'talk_power_request_cancel', cancelRequest, online),
    item(inbox, 'offline_messages', () => openDialog('admin-tool', { mode: 'inbox' }), online),
    item(t('menu.self.echoTest'), 'activate_microphone', () => store.setEchoTestOpen(true)),
    item(t('menu.self.whisperLists'), 'whisperlists', () => store.setWhisperListsDialogOpen(true)),
    item(t('menu.self.contacts'), 'contact', () => openDialog('contacts')),
    item(t('menu.self.changeNickname'), 'change_nickname', rename, online),
    item(t('menu.self.audioSettings'), 'settings', () => commands.openSettings('audio')),
    withShortcut(t('menu.self.identities'), 'identity_manager', 'Ctrl+I'),
  ];
}

function permissionsMenu(): Entry[] {
  const tool = (mode: string) => () => openDialog('admin-tool', { mode });
  const dialog = (name: DialogName) => () => openDialog(name);
  const useKey = () => openDialog('privilege-key-use', here());
  const rows: [label: string, icon: string, gate: string, does: commands.Shortcut | (() => void)][] = [
    [t('menu.permissions.serverGroups'), 'permission_server_groups', 'server-groups', 'Ctrl+F1'],
    [t('menu.permissions.banList'), 'ban_client', 'ban-list', dialog('ban-list')],
    [t('menu.permissions.complaints'), 'complaint_list', 'complaints', tool('complaints')],
    [t('menu.permissions.temporaryPasswords'), 'temp_server_password', 'temporary-passwords', tool('tempPasswords')],
    [t('menu.permissions.serverLog'), 'server_log', 'server-log', tool('serverLog')],
    [t('menu.permissions.allClients'), 'permission_client', 'client-db-list', dialog('client-db')],
    [t('menu.permissions.privilegeKeys'), 'permission_server_groups', 'privilege-keys', dialog('privilege-keys')],
    [t('menu.permissions.usePrivilegeKey'), 'permission_server_groups', 'use-privilege-key', useKey],
    [t('menu.permissions.serverQueries'), 'server_query', 'query-manage', dialog('query-manage')],
    [t('menu.permissions.clientPerms'), 'permission_client', 'client-perms', 'Ctrl+F2'],
    [t('menu.permissions.channelPerms'), 'permission_channel', 'channel-perms', 'Ctrl+F3'],
    [t('menu.permissions.channelGroups'), 'permission_channel', 'channel-groups', 'Ctrl+F4'],
  ];
  return rows.map(([label, icon, gate, does]) =>
    typeof does === 'string'
      ? withShortcut(label, icon, does, connected(`menu.${gate}`))
      : item(label, icon, does, connected(`menu.${gate}`)),
  );
}

function viewMenu(): Entry[] {
  const view = viewPreferences.read();
  const toggle = (label: string, icon: string, name: string, on: boolean) =>
    item(label, icon, () => runViewEntry(`view.toggle.${name}`), checked(on));
  return [
    toggle(t('menu.view.toolbar'), 'iconsview', 'toolbar', view.showToolbar),
    toggle(t('menu.view.serverTabs'), 'server_green', 'serverTabs', view.showServerTabs),
    toggle(t('menu.view.statusBar'), 'ping_4', 'statusBar', view.showStatusBar),
    toggle(t('menu.view.channelTreePopout'), 'channel_popout', 'channelTreePopout', view.channelTreePoppedOut),
    item(t('menu.view.hideMain'), 'minimize_button', () => runViewEntry('view.hideMainWindow'), {
      enabled: view.channelTreePoppedOut,
    }),
    toggle(t('menu.view.infoPanel'), 'message_info', 'infoPanel', view.showInfoPanel),
    toggle(t('menu.view.hostBanner'), 'iconviewer', 'hostBanner', view.showHostBanner),
    toggle(t('menu.view.masterVolume'), 'volume', 'masterVolume', view.showMasterVolume),
    toggle(t('menu.view.seasonalEffects'), '', 'seasonalEffects', view.showSeasonalEffects),
  ];
}

async function pluginEntries(): Promise<Entry[]> {
  const plugins = (await orNothing(orvaneInvoke('plugins:list'))) ?? [];
  const entries = plugins
    .filter((plugin) => plugin.enabled && (plugin.canOpenUi || plugin.ui?.openable))
    .sort((one, other) => one.name.localeCompare(other.name, 'de'))
    .map(({ id, name, canOpenUi }) =>
      canOpenUi
        ? item(name, 'plugins', () => orvaneInvoke('plugins:open-ui', id))
        : { label: t('menu.extras.pluginsNoUi', { name }), enabled: false },
    );
  return entries.length > 0 ? entries : [{ label: t('menu.extras.pluginsEmpty'), enabled: false }];
}

async function extrasMenu(store: MainStore): Promise<Entry[]> {
  const [plugins, spatial] = await Promise.all([pluginEntries(), orNothing(orvaneInvoke('voice:get-spatial-state'))]);
  const invite = () => openDialog('invite-friend', { selected: store.selectedNodeId ?? '', ...here() });
  return [
    withShortcut(t('menu.extras.identities'), 'identity_manager', 'Ctrl+I'),
    withShortcut(t('menu.extras.clientLog'), 'server_log', 'Ctrl+L'),
    item(t('menu.extras.reportProblem'), 'send_complaint', () => openDialog('problem-report')),
    item(t('menu.extras.featureRequest'), 'present', () => openDialog('feature-request')),
    item(t('menu.extras.inviteFriend'), 'invite_buddy', invite, connected()),
    item(t('menu.extras.contacts'), 'contact', () => openDialog('contacts')),
    item(t('menu.extras.spatial3d'), 'soundpack', () => openDialog('spatial-3d'), {
      ...connected(),
      ...checked(spatial?.enabled),
    }),
    item(t('menu.extras.plugins'), 'plugins', undefined, { submenu: plugins }),
    separator,
    withShortcut(t('menu.extras.options'), 'settings', 'Alt+P'),
  ];
}

async function helpMenu(): Promise<Entry[]> {
  const about = await orNothing(orvaneInvoke('app:get-about-info'));
  return [
    item(t('menu.help.about'), 'about', () => openDialog('about')),
    ...only(
      about?.isPortable && about.installAvailable,
      item(t('menu.help.install'), '', () => orvaneInvoke('app:install-from-portable')),
    ),
    item(t('menu.help.website'), 'urlcatcher', () => orvaneInvoke('app:open-external', ADDRESSES.website)),
    separator,
    item(t('menu.help.checkUpdates'), 'check_update', () => orvaneInvoke('updater:check')),
    item(t('menu.help.changelog'), 'changelog', () => openDialog('changelog')),
  ];
}

export const MENUS: { title(): string; entries(store: MainStore): Entry[] | Promise<Entry[]> }[] = [
  { title: () => t('menu.connections'), entries: connectionsMenu },
  { title: () => t('menu.bookmarks'), entries: bookmarksMenu },
  { title: () => t('menu.self'), entries: selfMenu },
  { title: () => t('menu.permissions'), entries: permissionsMenu },
  { title: () => t('menu.view'), entries: viewMenu },
  { title: () => t('menu.extras'), entries: extrasMenu },
  { title: () => t('menu.help'), entries: helpMenu },
];
