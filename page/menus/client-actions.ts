// The actions of clients and bots, by what follows "user." or "bot." in an entry's id.
import { orvaneInvoke } from '../bridge';
import type { TreeNode, UserInfo, Visit } from '../contract';
import { t } from '../i18n';
import { clamp } from '../lib/numbers';
import { DEFAULT_CLIENT_AUDIO } from '../services/audio/client-audio';
import { privateChatId } from '../services/chat/chat-ids';
import { findContact, setContactStatus, touchLastSeen } from '../services/contacts/contacts';
import { databaseIdIn } from '../services/permissions/database-id';
import { LONGEST_NICKNAME } from '../services/profiles/nickname';
import * as nodes from '../services/tree/nodes';
import { here, sameConnection } from '../store/access';
import { draftPlaceAt } from '../store/drafts';
import { serverLeft } from '../store/endings';
import { confirmOwnRights, mayReplaceText } from '../ui/confirm';
import { type DialogParams, openDialog } from '../window/dialogs';
import { prompt } from '../window/prompt';
import {
  type Actions,
  copy,
  copyUniqueId,
  needed,
  NotAvailable,
  type Subject,
  toggleWhisperTo,
  whisperTargetOf,
} from './action';

const { nicknameOf, uniqueIdOf } = nodes;

const personOf = (node: TreeNode, action: string) => ({
  ...needed(nodes.personOf(node), action),
  nickname: nicknameOf(node),
});
const channelOf = (node: TreeNode) => nodes.channelNumberOf(node.parentId ?? '');

export async function bansOf(uniqueId: string, at: Visit) {
  const all = await orvaneInvoke('connection:list-bans', at);
  const bans = all.filter((ban) => ban.uid?.trim() === uniqueId);
  /** They keep out whoever comes from there. */
  const nameless = all.filter(({ uid, ip, hwid }) => !uid && (ip || hwid));
  return { bans, nameless };
}

/** Goes on with what the back end knows of the client, unless another connection became active meanwhile. */
function withUserInfo(action: string, act: (subject: Subject, info: UserInfo | null) => unknown) {
  return async (subject: Subject) => {
    const stillHere = sameConnection();
    const { clientId, clientUniqueId } = personOf(subject.node, action);
    const info = await orvaneInvoke('connection:get-user-info', `u-${clientId}`).catch(() => null);
    if (!stillHere()) return;
    // The number may be another's by now.
    if (info?.uniqueId) needed(!clientUniqueId || info.uniqueId === clientUniqueId, action);
    await act(subject, info);
  };
}

function adminTool(action: string, tool: (node: TreeNode, info: UserInfo | null) => DialogParams<'admin-tool'>) {
  return withUserInfo(action, ({ node, at }, info) =>
    openDialog('admin-tool', { ...tool(node, info), name: nicknameOf(node), ...at }),
  );
}

async function changeDescription({ node, at }: Subject, info: UserInfo | null) {
  // Also when they leave: what is typed on would go to the chat.
  const signal = serverLeft();
  const initialValue = info?.description ?? '';
  const person = personOf(node, 'infoPanel.description');
  await prompt({
    title: t('context.user.description'),
    label: `${t('infoPanel.description')}:`,
    initialValue,
    allowEmpty: true,
    place: draftPlaceAt(at, 'client-description', person.clientUniqueId || person.nickname),
    signal,
    about: person.nickname,
    async send(description, asked) {
      if (description === initialValue) return true;
      const now = await orvaneInvoke('connection:refresh-user-info', `u-${person.clientId}`).catch(() => null);
      const isSame = now?.uniqueId === person.clientUniqueId;
      if (!(await mayReplaceText(initialValue, isSame ? now?.description : undefined, signal))) return false;
      return orvaneInvoke('connection:edit-client-description', { ...person, description, ...at, ...asked });
    },
  });
}

export async function askForOwnNickname(question: { title: string; label: string; initialValue?: string }) {
  const at = here();
  await prompt({
    ...question,
    icon: 'client-change_nickname',
    maxLength: LONGEST_NICKNAME,
    signal: serverLeft(),
    async send(text, asked) {
      const nickname = text.trim();
      if (nickname !== question.initialValue)
        await orvaneInvoke('connection:set-own-nickname', { nickname, ...at, ...asked });
    },
  });
}

function whisper({ node, at }: Subject) {
  if (nodes.hasFlag(node, 'self')) return;
  return toggleWhisperTo(whisperTargetOf(personOf(node, 'context.user.whisper'), at));
}

const STATUS_TEXTS = {
  friend: { name: 'action.friend', given: 'event.friendAdded', taken: 'event.friendRemoved' },
  blocked: { name: 'context.user.block', given: 'event.clientBlocked', taken: 'event.clientUnblocked' },
};

function contactStatus(status: 'friend' | 'blocked', { onlyTake = false } = {}) {
  return ({ node, store }: Subject) => {
    const texts = STATUS_TEXTS[status];
    const uniqueId = needed(uniqueIdOf(node), texts.name);
    const take = onlyTake || findContact(uniqueId)?.status === status;
    const contact = setContactStatus(uniqueId, take ? 'acquaintance' : status, nicknameOf(node));
    if (!nodes.isOffline(node)) touchLastSeen([{ uniqueId, nickname: nicknameOf(node) }], store.serverInfo?.name);
    if (!take || status === 'blocked') store.applyContactLocalMute(uniqueId, !take && contact.ignore.mute);
    store.pushLocalEvent(t(take ? texts.taken : texts.given, { name: nicknameOf(node) }));
  };
}

function moveTo(channelId: string | undefined, { node, store, at }: Subject) {
  const people = store.peopleToMove(node);
  needed(channelId?.startsWith('ch-') && people.length, 'context.user.move');
  return store.moveClientsToChannel(people, channelId!, at);
}

const kick = (reasonId: 4 | 5) => (subject: Subject) => {
  const person = nodes.personOf(subject.node);
  if (!person) throw new Error(t('event.kickNoClient'));
  const { node, at } = subject;
  subject.store.openKickRequest({ ...person, nickname: nicknameOf(node), reasonId, channelId: node.parentId, at });
};

function ban({ node, store, at }: Subject) {
  const [person, clientUniqueId] = [nodes.personOf(node), uniqueIdOf(node)];
  if (!person && !clientUniqueId) throw new Error(t('event.banNoClient'));
  store.openBanRequest({ ...person, clientUniqueId, nickname: nicknameOf(node), at });
}

async function unban({ node, store, at }: Subject) {
  const [uniqueId, nickname] = [uniqueIdOf(node), nicknameOf(node)];
  if (!uniqueId) throw new Error(t('event.unbanNoUniqueId'));
  const { bans, nameless } = await bansOf(uniqueId, at);
  for (const { banId, created } of bans) await orvaneInvoke('connection:delete-ban', { banId, created, ...at });
  const key = ['notBanned', 'unbanned'][bans.length] ?? 'bansRemoved';
  store.pushLocalEvent(t(`event.${key}`, { name: nickname, count: bans.length }));
  if (nameless.length > 0)
    store.pushLocalEvent(t('event.bansWithoutName', { name: nickname, count: nameless.length }), 'warn');
}

function toggleMute({ node, store }: Subject) {
  const { clientId, clientUniqueId, nickname } = personOf(node, 'action.client');
  const muted = !store.clientAudio[clientId]?.muted;
  store.setClientLocalAudio(clientId, { muted }, clientUniqueId);
  store.pushLocalEvent(t(muted ? 'event.mutedLocally' : 'event.unmutedLocally', { name: nickname }));
}

async function changeLatency({ node, store, gone }: Subject) {
  const { clientId, clientUniqueId } = personOf(node, 'action.client');
  const answer = await prompt({
    title: t('context.user.latency'),
    label: t('event.latencyQuestion'),
    initialValue: String((store.clientAudio[clientId] ?? DEFAULT_CLIENT_AUDIO).latencyMs),
    type: 'number',
    signal: gone,
  });
  if (answer === null) return;
  const latencyMs = Number.isNaN(Number(answer)) ? 100 : clamp(Number(answer), 80, 400);
  store.setClientLocalAudio(clientId, { latencyMs }, clientUniqueId);
}

async function databaseIdOf({ node, at }: Subject, action: string): Promise<number> {
  const { clientId, clientUniqueId: uniqueId } = personOf(node, action);
  // With both, a newcomer who has got the id meanwhile isn't taken for the one who was meant.
  const who = { clientId, uniqueId, ...at };
  const answer = await orvaneInvoke('permissions:resolve-client-database-id', who);
  const id = databaseIdIn(answer);
  if (!id) throw new NotAvailable(t('action.noDatabaseId', { what: t(action) }));
  return id;
}

const mayChangeRights = async ({ node, gone }: Subject) => !nodes.hasFlag(node, 'self') || confirmOwnRights(gone);

async function toggleServerGroup(subject: Subject) {
  const { at, store } = subject;
  const groupId = needed(nodes.positiveInteger(subject.argument), 'context.user.serverGroup');
  // As the entry said, whatever another administrator does meanwhile. And who may change members may not see them all.
  const isMember = subject.node.meta?.serverGroups?.some((own) => Number(own) === groupId) ?? false;
  if (isMember && !(await mayChangeRights(subject))) return;
  const clientDatabaseId = await databaseIdOf(subject, 'context.user.serverGroup');
  const change = isMember ? 'permissions:remove-group-client' : 'permissions:add-group-client';
  await orvaneInvoke(change, { groupId, clientDatabaseId, ...at });
  store.pushLocalEvent(t(isMember ? 'event.serverGroupRemoved' : 'event.serverGroupAssigned', { id: groupId }));
}

/** What was chosen for somebody in a channel isn't meant for where they are now. */
function refuseAfterSwitch({ node, store: { tree } }: Subject, what: string) {
  const now = nodes.parentOf(tree, nodes.findPerson(tree, nodes.personOf(node) ?? {})?.id ?? '');
  if (!now || now.id === node.parentId) return;
  const from = nodes.channelNameIn(tree, channelOf(node) ?? 0) ?? '';
  const reason = t('log.clientSwitched', { name: nicknameOf(node), from, to: nodes.channelLabel(now) });
  throw new Error(`${t(what)}: ${reason}`);
}

async function setChannelGroup(subject: Subject) {
  refuseAfterSwitch(subject, 'context.user.channelGroup');
  if (!(await mayChangeRights(subject))) return;
  await orvaneInvoke('connection:set-client-channel-group', {
    channelGroupId: needed(nodes.positiveInteger(subject.argument), 'context.user.channelGroup'),
    channelId: nodes.channelNodeId(needed(channelOf(subject.node), 'context.user.channelGroup')),
    clientDatabaseId: await databaseIdOf(subject, 'context.user.channelGroup'),
    ...subject.at,
  });
}

const talkPower = (enabled: boolean) => (subject: Subject) => {
  refuseAfterSwitch(subject, enabled ? 'context.user.grantTalkPower' : 'context.user.revokeTalkPower');
  const person = personOf(subject.node, 'action.client');
  return orvaneInvoke('connection:set-client-talker', { ...person, enabled, ...subject.at });
};

const select = ({ node, store }: Subject) => store.selectNode(node.id, node.type);

export const CLIENT_ACTIONS: Actions = {
  chat({ node, store }) {
    const clientId = nodes.personOf(node)?.clientId;
    needed(clientId ?? uniqueIdOf(node), 'action.client');
    return store.beginChat(privateChatId(clientId, uniqueIdOf(node)), nicknameOf(node), clientId);
  },
  info: select,
  volumeRemote: select,
  volumeLocal: select,
  connectionInfo({ node, at }) {
    const { clientId, clientUniqueId: uniqueId, nickname } = personOf(node, 'context.user.connectionInfo');
    return openDialog('client-connection-info', { clientId, uniqueId, nickname, ...at });
  },
  complain: adminTool('action.complaint', (_, info) => ({
    mode: 'complaintForm',
    db: needed(info?.databaseId, 'action.complaint'),
  })),
  offlineMessage: adminTool('action.offlineMessage', (node, info) => ({
    mode: 'offlineMessageForm',
    uid: needed(uniqueIdOf(node) ?? info?.uniqueId, 'action.offlineMessage'),
  })),
  permissionOverview: adminTool('action.permissionOverview', (node, info) => ({
    mode: 'permissionOverview',
    db: needed(info?.databaseId, 'action.permissionOverview'),
    cid: channelOf(node) ?? 0,
  })),
  changeNickname: ({ node }) =>
    askForOwnNickname({
      title: t('context.user.changeNickname'),
      label: `${t('menu.self.changeNicknamePrompt')}:`,
      initialValue: nicknameOf(node),
    }),
  description: withUserInfo('infoPanel.description', changeDescription),
  copyNickname: ({ node }) => copy('action.nickname', nicknameOf(node)),
  copyUid: ({ node }) => copyUniqueId('action.uniqueId', uniqueIdOf(node)),
  poke: ({ node, store, at }) => store.openPokeSend({ ...personOf(node, 'context.user.poke'), at }),
  whisper,

  contacts: ({ node }) => openDialog('contacts', { focus: uniqueIdOf(node) }),
  friend: contactStatus('friend'),
  unfriend: contactStatus('friend', { onlyTake: true }),
  block: contactStatus('blocked'),
  unblock: contactStatus('blocked', { onlyTake: true }),
  mute: toggleMute,
  volume: ({ node, store }) => store.openVolumeDialog(personOf(node, 'action.client')),
  latency: changeLatency,

  moveOwnChannel: (subject) => moveTo(nodes.ownChannelId(subject.store.tree), subject),
  'moveTo.': (subject) => moveTo(subject.argument, subject),
  talkPowerGrant: talkPower(true),
  talkPowerRevoke: talkPower(false),
  kickChannel: kick(4),
  kickServer: kick(5),
  ban,
  unban,

  'serverGroup.dialog': async (subject) =>
    orvaneInvoke('app:open-server-group-assignment-window', {
      ...personOf(subject.node, 'context.user.serverGroupDialog'),
      clientDatabaseId: await databaseIdOf(subject, 'context.user.serverGroupDialog'),
      nickname: subject.node.name,
      isSelf: nodes.hasFlag(subject.node, 'self') || Boolean(subject.node.meta?.isSelf),
      ...subject.at,
    }),
  'serverGroup.toggle.': toggleServerGroup,
  'channelGroup.set.': setChannelGroup,
  'permissions.client': async (subject) =>
    orvaneInvoke('app:open-permission-editor-window', {
      tab: 'client',
      clientDatabaseId: await databaseIdOf(subject, 'action.clientPermissions'),
      ...subject.at,
    }),
  'permissions.channel': async (subject) =>
    orvaneInvoke('app:open-permission-editor-window', {
      tab: 'client-channel',
      clientDatabaseId: await databaseIdOf(subject, 'action.channelPermissions'),
      channelId: channelOf(subject.node),
      ...subject.at,
    }),
};
