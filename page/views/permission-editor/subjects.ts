// Whose permissions the editor shows, and which of them matter there.
import type { PermissionGroupInfo, PermissionGroupTarget, PermissionSubject } from '../../contract';
import { positiveInteger } from '../../services/tree/nodes';

/** With the keys of their texts. */
export const TABS = {
  'groups-server': 'permissions.tab.serverGroups',
  'groups-channel': 'permissions.tab.channelGroups',
  channel: 'permissions.tab.channel',
  client: 'permissions.tab.client',
  'client-channel': 'permissions.tab.clientChannel',
};
export type EditorTab = keyof typeof TABS;
export const EDITOR_TABS = Object.keys(TABS) as EditorTab[];

export interface Selection {
  groupId?: number;
  channelId?: number;
  clientDatabaseId?: number;
}

export const groupTargetOf = (tab: EditorTab): PermissionGroupTarget | undefined =>
  ({ 'groups-server': 'server', 'groups-channel': 'channel' })[tab as string] as PermissionGroupTarget | undefined;
export const hasClient = (tab: EditorTab) => tab === 'client' || tab === 'client-channel';
export const hasChannel = (tab: EditorTab) => tab === 'channel' || tab === 'client-channel';

export function subjectOf(tab: EditorTab, { groupId, channelId, clientDatabaseId }: Selection) {
  const subjects: Record<EditorTab, PermissionSubject | false | undefined | 0> = {
    'groups-server': groupId && { kind: 'server-group', groupId },
    'groups-channel': groupId && { kind: 'channel-group', groupId },
    channel: channelId && { kind: 'channel', channelId },
    client: clientDatabaseId && { kind: 'client', clientDatabaseId },
    'client-channel': clientDatabaseId && channelId && { kind: 'client-channel', clientDatabaseId, channelId },
  };
  return subjects[tab] || undefined;
}

/** What the window was opened on. The choice counts only on the tab that it was made for. */
export function openedOn(query: URLSearchParams) {
  const tab = EDITOR_TABS.find((known) => known === query.get('tab')) ?? 'groups-server';
  const id = (name: string) => positiveInteger(query.get(name) ?? undefined);
  const selection: Selection = {
    ...(groupTargetOf(tab) && { groupId: id('groupId') }),
    ...(hasChannel(tab) && { channelId: id('channelId') }),
    ...(hasClient(tab) && { clientDatabaseId: id('clientDatabaseId') }),
  };
  return { tab, selection, clientId: hasClient(tab) && !selection.clientDatabaseId ? id('clientId') : undefined };
}

const SERVER_WIDE = [
  'b_serverinstance_',
  'b_virtualserver_',
  'i_playlist',
  'i_client_music',
  'b_client_music',
  'i_server_group',
  'b_client_complain',
  'b_client_ban',
  'b_client_query',
];
const SERVER_WIDE_NAMES = [
  'b_serverquery_login',
  'b_playlist_create',
  'i_max_icon_filesize',
  'i_max_playlist_size',
  'i_max_playlists',
  'i_client_kick_from_server_power',
  'i_client_needed_kick_from_server_power',
  'i_client_ban_power',
  'i_client_needed_ban_power',
  'i_client_ban_max_bantime',
  'b_client_server_textmessage_send',
  'b_client_create_modify_serverquery_login',
  'b_client_delete_dbproperties',
  'b_client_modify_dbproperties',
];

const isServerWide = (name: string) =>
  name !== 'b_virtualserver_channel_permission_list' &&
  (SERVER_WIDE.some((beginning) => name.startsWith(beginning)) || SERVER_WIDE_NAMES.includes(name));

const isOfNoUseToChannels = (name: string) =>
  /^b_channel_|_channel_create|_client|_group/.test(name) ||
  (name.includes('_power') && !name.includes('_needed_')) ||
  name === 'b_icon_manage' ||
  name === 'b_channel_ignore_description_view_power';

/** Permissions that mean nothing there; they show only when the user asks for all. */
export function isUseless(tab: EditorTab, name: string): boolean {
  if (tab === 'groups-server') return name === 'b_channel_group_inheritance_end';
  if (tab === 'groups-channel') return isServerWide(name);
  return tab === 'channel' && (isServerWide(name) || isOfNoUseToChannels(name));
}

/** The next group of its kind in the list, not the first of all: that is mostly the administrators'. */
export function neighbourOf(group: PermissionGroupInfo, groups: readonly PermissionGroupInfo[]) {
  const at = groups.findIndex(({ id }) => id === group.id);
  const nearest = [...groups.slice(at + 1), ...groups.slice(0, at).reverse()];
  return nearest.find(({ type }) => type === group.type) ?? nearest[0];
}
