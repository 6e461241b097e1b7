// The entries for the nodes of the tree. One that doesn't say whether it is enabled needs a connection.
import type { TreeNode } from '../contract';
import type { MenuItem } from '../contract/context-menu';
import { t } from '../i18n';
import { channelNumberOf, clientIdOf, hasFlag, nicknameOf, uniqueIdOf } from '../services/tree/nodes';
import { mainStore } from '../store';
import { isWhisperingTo } from './action';
import { checkbox, entry, only, separator } from './show';

const always = { enabled: true };
const MOVE = 'move_client_to_own_channel';

/** What has to be looked up for a client's menu. */
export interface ClientFacts {
  isFriend: boolean;
  isBlocked: boolean;
  isMuted: boolean;
  /** Labelled, with the node id of the channel as their id. */
  moveTargets: MenuItem[];
  serverGroups: MenuItem[];
  channelGroups: MenuItem[];
}

export const serverEntries = (): MenuItem[] => [
  entry('server.info', t('context.server.connectionInfo'), 'server_log'),
  entry('server.invite', t('context.server.invite'), 'invite_buddy'),
  separator,
  entry('server.edit', t('context.server.edit'), 'virtualserver_edit'),
  entry('server.banList', t('context.server.banList'), 'ban_client'),
  entry('server.temporaryPasswords', t('context.server.temporaryPasswords'), 'temp_server_password'),
  entry('server.clientDbList', t('context.server.allClients'), 'permission_client'),
  entry('server.privilegeKeys', t('context.server.privilegeKeys'), 'permission_server_groups'),
  entry('server.usePrivilegeKey', t('context.server.usePrivilegeKey'), 'permission_server_groups'),
  separator,
  entry('server.viewIcons', t('context.server.viewIcons'), 'iconviewer'),
  entry('server.copyUid', t('context.server.copyUid'), 'copy'),
  separator,
  entry('server.collapseAll', t('context.server.collapseAll'), 'channel_collapse_all'),
  entry('server.expandAll', t('context.server.expandAll'), 'channel_expand_all'),
];

export const backgroundEntries = (): MenuItem[] => [
  entry('channel.create', t('context.tree.createChannel'), 'channel_create'),
  entry('server.expandAll', t('context.tree.expandAll'), 'channel_expand_all'),
  entry('server.collapseAll', t('context.tree.collapseAll'), 'channel_collapse_all'),
];

const whisperEntry = (id: string, label: string, clientIds: number[], channelIds: number[]) =>
  isWhisperingTo({ clientIds, channelIds }) ? checkbox(id, label, true) : entry(id, label, 'whisper');

export const channelEntries = (node: TreeNode): MenuItem[] => [
  entry('channel.join', t('context.channel.join'), 'channel_switch'),
  entry('channel.chat', t('context.user.chat'), 'change_nickname'),
  entry('channel.files', t('context.channel.files'), 'filetransfer'),
  separator,
  entry('channel.info', t('context.channel.info'), 'about'),
  entry('channel.copyName', t('context.channel.copyName'), 'copy', always),
  entry('channel.invite', t('context.channel.invite'), 'invite_buddy'),
  whisperEntry('channel.whisper', t('context.channel.whisper'), [], [channelNumberOf(node.id) ?? 0]),
  separator,
  entry('channel.subscribe', t('context.channel.subscribe')),
  entry('channel.unsubscribe', t('context.channel.unsubscribe')),
  separator,
  entry('channel.create', t('context.channel.create'), 'channel_create'),
  entry('channel.createSub', t('context.channel.createSub'), 'channel_create'),
  entry('channel.edit', t('context.channel.edit'), 'channel_edit'),
  entry('channel.editDescription', t('context.channel.editDescription'), 'edit'),
  entry('channel.delete', t('context.channel.delete'), 'channel_delete'),
  separator,
  entry('channel.createBot', t('context.channel.createBot'), 'add'),
];

type Kind = 'user' | 'bot';

/** Clients and bots have these alike, each under its own id and text. */
function shared(kind: Kind, node: TreeNode, moveTargets: MenuItem[] = []) {
  const item = (name: string, icon?: string, more?: MenuItem) =>
    entry(`${kind}.${name}`, t(`context.${kind}.${name}`), icon, more);
  // The only one of these actions that takes all who are selected.
  const count = mainStore().peopleToMove(node).length;
  const targets = moveTargets.length
    ? moveTargets.map((target) => ({ ...target, id: `${kind}.moveTo.${target.id}` }))
    : [{ id: `${kind}.moveTo.none`, label: t(`context.${kind}.noChannels`), enabled: false }];
  return {
    info: item('infoMenu', 'about', { submenu: [item('info', 'about'), item('connectionInfo', 'server_log')] }),
    description: item('description', 'edit'),
    copy: item('copy', 'copy', {
      ...always,
      submenu: [item('copyNickname', '', always), item('copyUid', '', { enabled: Boolean(uniqueIdOf(node)) })],
    }),
    move: {
      ...item('move', MOVE, { submenu: [item('moveOwnChannel', MOVE), item('moveTo', MOVE, { submenu: targets })] }),
      ...(count > 1 && { label: t('context.user.moveAll', { count }) }),
    },
    kickChannel: item('kickChannel', 'kick_channel'),
    volume: item('volume', 'volume'),
  };
}

export function botEntries(node: TreeNode, moveTargets: MenuItem[]): MenuItem[] {
  const { info, description, copy, move, kickChannel, volume } = shared('bot', node, moveTargets);
  return [info, description, copy, separator, move, kickChannel, separator, volume];
}

type ContactFacts = Pick<ClientFacts, 'isFriend' | 'isBlocked'>;

const contactEntries = ({ isFriend, isBlocked }: ContactFacts, more?: MenuItem): MenuItem[] => [
  isFriend
    ? entry('user.friend', t('context.user.removeFriend'), 'remove_friend', more)
    : entry('user.friend', t('context.user.addFriend'), 'add_friend', more),
  isBlocked
    ? entry('user.block', t('context.user.unblock'), 'remove_foe', more)
    : entry('user.block', t('context.user.block'), 'add_foe', more),
  entry('user.contacts', t('context.user.contacts'), 'contact', always),
];

const groupEntries = ({ serverGroups, channelGroups }: ClientFacts): MenuItem[] => [
  entry('user.serverGroup', t('context.user.serverGroup'), 'permission_server_groups', {
    submenu: [entry('user.serverGroup.dialog', t('context.user.serverGroupDialog')), separator, ...serverGroups],
  }),
  entry('user.channelGroup', t('context.user.channelGroup'), 'permission_channel', {
    submenu: channelGroups.length
      ? channelGroups
      : [{ id: 'user.channelGroup.none', label: t('context.user.noGroupsLoaded'), enabled: false }],
  }),
  entry('user.permissions', t('context.user.permissions'), 'permission_client', {
    submenu: [
      entry('user.permissions.client', t('context.user.clientPermissions'), 'permission_client'),
      entry('user.permissions.channel', t('context.user.clientChannelPermissions'), 'permission_client'),
    ],
  }),
];

export function clientEntries(node: TreeNode, facts: ClientFacts): MenuItem[] {
  const { info, description, copy, move, kickChannel, volume } = shared('user', node, facts.moveTargets);
  const isSelf = hasFlag(node, 'self');
  const moderation = [
    hasFlag(node, 'is-talker')
      ? entry('user.talkPowerRevoke', t('context.user.revokeTalkPower'), 'talk_power_revoke')
      : entry('user.talkPowerGrant', t('context.user.grantTalkPower'), 'talk_power_grant'),
    kickChannel,
    entry('user.kickServer', t('context.user.kickServer'), 'kick_server'),
    entry('user.ban', t('context.user.ban'), 'ban_client'),
  ];
  const audio = [
    volume,
    entry('user.latency', t('context.user.latency')),
    checkbox('user.mute', t('context.user.muteLocal'), facts.isMuted, 'input_muted_local'),
  ];
  return [
    entry('user.chat', t('context.user.chat'), 'change_nickname'),
    info,
    ...only(isSelf, entry('user.changeNickname', t('context.user.changeNickname'), 'change_nickname')),
    ...only(
      !isSelf,
      entry('user.complain', t('context.user.complain'), 'send_complaint'),
      entry('user.offlineMessage', t('context.user.offlineMessage'), 'offline_messages', {
        enabled: uniqueIdOf(node) ? undefined : false,
      }),
      entry('user.permissionOverview', t('context.user.permissionOverview'), 'permission_overview'),
      separator,
      entry('user.poke', t('context.user.poke'), 'poke'),
      whisperEntry('user.whisper', t('context.user.whisper'), [clientIdOf(node) ?? 0], []),
    ),
    ...only(isSelf, separator),
    description,
    copy,
    separator,
    ...groupEntries(facts),
    ...only(
      !isSelf,
      separator,
      move,
      entry('user.moderation', t('context.user.moderation'), 'kick_server', { submenu: moderation }),
      separator,
      ...contactEntries(facts),
      separator,
      entry('user.audio', t('context.user.audio'), 'volume', { submenu: audio }),
    ),
  ];
}

/** `unban` is false without that entry. */
export function offlineClientEntries(node: TreeNode, contact: ContactFacts, unban: MenuItem | false): MenuItem[] {
  const isKnown = Boolean(uniqueIdOf(node));
  return [
    entry('user.chat', t('context.user.chat'), 'change_nickname', { enabled: isKnown || !!nicknameOf(node).trim() }),
    shared('user', node).copy,
    separator,
    entry('user.ban', t('context.user.ban'), 'ban_client', { enabled: isKnown ? undefined : false }),
    ...(unban ? [entry('user.unban', t('context.user.unban'), 'ban_list', unban)] : []),
    separator,
    ...contactEntries(contact, { enabled: isKnown }),
  ];
}
