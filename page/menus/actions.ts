import { orvaneInvoke } from '../bridge';
import type { TreeNode, Visit } from '../contract';
import { t } from '../i18n';
import { allNodes, channelLabel, channelNumberOf, isClientNode } from '../services/tree/nodes';
import { mainStore } from '../store';
import { whileThere } from '../store/endings';
import { askConfirm } from '../ui/confirm';
import { openDialog } from '../window/dialogs';
import { type Actions, copy, copyUniqueId, needed, NotAvailable, type Subject, toggleWhisperTo } from './action';
import { CLIENT_ACTIONS } from './client-actions';

const SERVER_ACTIONS: Actions = {
  'server.info': () => openDialog('server-connection-info'),
  'server.collapseAll': ({ store }) => store.collapseAllTreeChannels(),
  'server.expandAll': ({ store }) => store.expandAllTreeChannels(),
  'server.edit': ({ at }) => orvaneInvoke('app:open-server-edit-window', at),
  'server.viewIcons': ({ at }) => orvaneInvoke('app:open-icon-viewer-window', at),
  'server.copyUid': ({ store }) => copyUniqueId('action.serverUniqueId', store.serverInfo?.uniqueId),
  'server.invite': ({ store, at }) => openDialog('invite-friend', { selected: store.selectedNodeId ?? '', ...at }),
  'server.banList': () => openDialog('ban-list'),
  'server.temporaryPasswords': () => openDialog('admin-tool', { mode: 'tempPasswords' }),
  'server.clientDbList': () => openDialog('client-db'),
  'server.privilegeKeys': () => openDialog('privilege-keys'),
  'server.usePrivilegeKey': ({ at }) => openDialog('privilege-key-use', at),
  'extras.whisperLists': ({ store }) => store.setWhisperListsDialogOpen(true),
  'extras.contacts': CLIENT_ACTIONS.contacts,
};

/** A spacer is shown under another name than it has. */
const rawNameOf = (channel: TreeNode) => channel.meta?.rawName || channel.name;

const subscribe = (subscribe: boolean) => (subject: Subject) =>
  orvaneInvoke('connection:subscribe-channel', { channelId: subject.node.id, subscribe, ...subject.at });

const createBelow = (parentChannelId: string | undefined, { at }: Subject) =>
  orvaneInvoke('app:open-channel-edit-window', { mode: 'create', parentChannelId, name: '', ...at });

function whisperToChannel({ node, at }: Subject) {
  const channelIds = [needed(channelNumberOf(node.id), 'context.channel.whisper')];
  const name = channelLabel(node);
  return toggleWhisperTo({ userId: '', nickname: name, clientIds: [], channelIds, label: name, ...at });
}

async function editDescription({ node, store, at }: Subject) {
  const channelId = node.id;
  const shown = store.channelInfo?.id === channelId ? store.channelInfo.description : '';
  void store.selectNode(channelId, 'channel');
  const initialDescription = shown.trim()
    ? shown
    : ((await orvaneInvoke('connection:get-channel-edit-details', { channelId, refresh: true }))?.description ?? '');
  await orvaneInvoke('app:open-channel-description-window', {
    mode: 'server',
    channelId,
    name: rawNameOf(node).trim() || channelId,
    initialDescription,
    showPreview: true,
    ...at,
  });
}

/** What a folded row doesn't show. */
function contentsOf(channel: TreeNode): string {
  const inside = allNodes([channel]).slice(1);
  const people = inside.filter(isClientNode).length;
  const channels = inside.filter(({ type }) => type === 'channel' || type === 'spacer').length;
  return people + channels > 0 ? `\n${t('context.channel.deleteContents', { channels, people })}` : '';
}

async function deleteChannel({ node, at, gone }: Subject) {
  const confirmed = await askConfirm({
    title: t('context.channel.delete'),
    message: t('context.channel.deleteConfirm', { name: channelLabel(node) }) + contentsOf(node),
    icon: 'client-channel_delete',
    confirmLabel: t('common.delete'),
    danger: true,
    signal: gone,
  });
  if (confirmed) await orvaneInvoke('connection:delete-channel', { channelId: node.id, ...at });
}

const CHANNEL_ACTIONS: Actions = {
  'channel.join': ({ node, store }) => store.joinChannel(node.id),
  'channel.chat': ({ node, store }) => store.beginChat(node.id, channelLabel(node)),
  'channel.info': CLIENT_ACTIONS.info,
  'channel.copyName': ({ node }) => copy('action.channelName', channelLabel(node)),
  'channel.files': ({ node, at }) =>
    orvaneInvoke('app:open-channel-files-window', {
      channelId: node.id,
      channelName: channelLabel(node),
      ...at,
    }),
  'channel.invite': ({ node, at }) => openDialog('invite-friend', { channel: node.id, ...at }),
  'channel.whisper': whisperToChannel,
  'channel.createBot': ({ node, at }) => orvaneInvoke('bot:create', { channelId: node.id, ...at }),
  'channel.subscribe': subscribe(true),
  'channel.unsubscribe': subscribe(false),
  'channel.create': (subject) => createBelow(undefined, subject),
  'channel.createSub': (subject) => createBelow(subject.node.id, subject),
  'channel.edit': ({ node, at }) =>
    orvaneInvoke('app:open-channel-edit-window', {
      mode: 'edit',
      channelId: node.id,
      name: rawNameOf(node),
      ...at,
    }),
  'channel.editDescription': editDescription,
  'channel.delete': deleteChannel,
};

function run(id: string, subject: Subject): unknown {
  const name = /^(?:user|bot)\.(.*)/.exec(id)?.[1];
  if (name === undefined) return (SERVER_ACTIONS[id] ?? CHANNEL_ACTIONS[id])?.(subject);
  const stem = name.slice(0, name.lastIndexOf('.') + 1);
  const action = needed(CLIENT_ACTIONS[name] ?? CLIENT_ACTIONS[stem], 'action.client');
  return action({ ...subject, argument: name.slice(stem.length) });
}

/** Does what an entry of a node's menu stands for. What goes wrong ends in the event log. */
export async function handleContextAction(id: string, node: TreeNode, at: Visit): Promise<void> {
  const store = mainStore();
  try {
    await whileThere(node, async (gone) => run(id, { node, store, at, gone, argument: '' }));
  } catch (error) {
    if (error instanceof NotAvailable) store.pushLocalEvent(error.message, 'warn');
    else store.pushError(error, node.name);
  }
}
