// What the user may do on the active server, as far as menus care. The server has the last word in any case.
import { useEffect } from 'react';
import { create } from 'zustand';
import { orvaneInvoke, orvaneOn } from '../bridge';
import type { OwnPermissions } from '../contract';
import type { MenuItem } from '../contract/context-menu';

const UNKNOWN: OwnPermissions = { known: false, values: {} };

/** Any one of the permissions will do; "*" at the end stands for any ending. */
const GATES: [entries: string[], permissions: string[]][] = [
  [['server.edit'], ['b_virtualserver_modify_*']],
  [
    ['server.banList', 'menu.ban-list'],
    ['b_client_ban_list', 'b_client_ban_list_global'],
  ],
  [
    ['server.temporaryPasswords', 'menu.temporary-passwords'],
    ['b_virtualserver_modify_temporary_passwords', 'b_virtualserver_modify_temporary_passwords_own'],
  ],
  [['server.clientDbList', 'menu.client-db-list'], ['b_virtualserver_client_dblist']],
  [['server.privilegeKeys', 'menu.privilege-keys'], ['b_virtualserver_token_list*']],
  [['server.usePrivilegeKey', 'menu.use-privilege-key'], ['b_virtualserver_token_use']],
  [
    ['channel.create', 'channel.createSub'],
    ['b_channel_create_temporary', 'b_channel_create_semi_permanent', 'b_channel_create_permanent'],
  ],
  [['channel.edit'], ['b_channel_modify_*']],
  [['channel.editDescription'], ['b_channel_modify_description']],
  [['channel.delete'], ['b_channel_delete_*']],
  [['user.poke'], ['i_client_poke_power']],
  [['user.ban'], ['b_client_ban_create']],
  [['user.unban'], ['b_client_ban_delete', 'b_client_ban_delete_own']],
  [
    ['user.serverGroup', 'user.serverGroup.dialog'],
    ['i_server_group_member_add_power', 'i_group_member_add_power', 'i_server_group_member_remove_power'],
  ],
  [['user.channelGroup'], ['i_channel_group_member_add_power', 'i_group_member_add_power']],
  [['user.permissions.client', 'menu.client-perms'], ['b_virtualserver_client_permission_list']],
  [['user.permissions.channel'], ['b_virtualserver_channelclient_permission_list']],
  [['menu.server-groups'], ['b_virtualserver_servergroup_permission_list']],
  [['menu.complaints'], ['b_client_complain_list']],
  [['menu.server-log'], ['b_virtualserver_log_view']],
  [['menu.query-manage'], ['b_client_query_list', 'b_client_query_list_own']],
  [['menu.channel-perms'], ['b_virtualserver_channel_permission_list']],
  [['menu.channel-groups'], ['b_virtualserver_channelgroup_permission_list']],
];

function has({ known, values }: OwnPermissions, permission: string): boolean {
  const names = permission.endsWith('*')
    ? Object.keys(values).filter((name) => name.startsWith(permission.slice(0, -1)))
    : [permission];
  return !known || names.some((name) => values[name] === -1 || values[name] >= 1);
}

export function isAllowed(own: OwnPermissions, entryId = ''): boolean {
  const permissions = GATES.find(([entries]) => entries.includes(entryId))?.[1];
  return permissions?.some((permission) => has(own, permission)) ?? true;
}

export function gated(items: MenuItem[], own: OwnPermissions): MenuItem[] {
  return items.map((item) => ({
    ...item,
    enabled: item.enabled !== false && isAllowed(own, item.id),
    submenu: item.submenu && gated(item.submenu, own),
  }));
}

export function allowedBanOptions(own: OwnPermissions) {
  return {
    uid: has(own, 'b_client_ban_create'),
    ip: has(own, 'b_client_ban_ip'),
    hwid: has(own, 'b_client_ban_hwid'),
    name: has(own, 'b_client_ban_name'),
  };
}

const useSnapshot = create(() => UNKNOWN);
let pending: ReturnType<typeof setTimeout> | undefined;

function askIn(delay: number): void {
  clearTimeout(pending);
  const request = setTimeout(async () => {
    const answer = await orvaneInvoke('permissions:get-own').catch(() => null);
    if (request !== pending) return;
    useSnapshot.setState(answer ? { known: Boolean(answer.known), values: answer.values ?? {} } : UNKNOWN);
  }, delay);
  pending = request;
}

/** From the first call on it is kept fresh for the life of the page. */
export function ownPermissions(): OwnPermissions {
  if (pending === undefined) {
    askIn(0);
    orvaneOn('permissions:on-own-changed', () => askIn(400));
    orvaneOn('connection:on-state-changed', () => askIn(800));
    orvaneOn('connection:on-connections-changed', () => askIn(800));
  }
  return useSnapshot.getState();
}

export function useOwnPermissions(): OwnPermissions {
  useEffect(() => void ownPermissions(), []);
  return useSnapshot();
}
