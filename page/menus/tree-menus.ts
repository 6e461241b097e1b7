// The menus of the tree's nodes and of clients named in the chat. Each shows its menu and does what was chosen.
import { orvaneInvoke } from '../bridge';
import type { PermissionGroupInfo, TreeNode } from '../contract';
import type { MenuItem } from '../contract/context-menu';
import type { ClientLink } from '../services/chat-text/links';
import { findContact } from '../services/contacts/contacts';
import * as nodes from '../services/tree/nodes';
import { mainStore } from '../store';
import { here, isConnected } from '../store/access';
import { loadActiveConnection } from '../store/connection';
import { whileThere } from '../store/endings';
import { hasChannelTree } from '../window/windows';
import { handleContextAction } from './actions';
import { bansOf } from './client-actions';
import * as entries from './node-entries';
import { gated, ownPermissions } from './permissions';
import { showMenu } from './show';

const MOST_GROUPS = 40;
/** The others are templates and those of server queries, often with the same names. */
const NORMAL_GROUP = 1;
const MOST_MOVE_TARGETS = 50;
const PATIENCE_MS = 300;

/** A menu opens at once, whatever a slow server still has to tell. */
const soon = <T>(asked: Promise<T>, otherwise: T): Promise<T> =>
  Promise.race([asked, new Promise<T>((go) => setTimeout(go, PATIENCE_MS, otherwise))]);

function needingConnection(items: MenuItem[]): MenuItem[] {
  return items.map((item) => ({
    ...item,
    enabled: item.enabled ?? isConnected(),
    submenu: item.submenu && needingConnection(item.submenu),
  }));
}

function moveTargets(): MenuItem[] {
  const { tree } = mainStore();
  return nodes
    .channelNodes(tree)
    .filter((node) => !nodes.hasFlag(node, 'spacer'))
    .slice(0, MOST_MOVE_TARGETS)
    .map((node) => {
      const depth = nodes.pathTo(tree, node.id).filter(({ type }) => type !== 'server').length - 1;
      return { id: node.id, label: `${'—'.repeat(Math.min(depth, 4))} ${nodes.channelLabel(node)}`.trim() };
    });
}

async function groupEntries(target: 'server' | 'channel', item: (group: PermissionGroupInfo) => MenuItem) {
  const groups = await soon(
    orvaneInvoke('permissions:list-groups', target).catch(() => []),
    [],
  );
  const serverUniqueId = mainStore().serverInfo?.uniqueId || undefined;
  return groups
    .filter(({ type }) => type === NORMAL_GROUP)
    .slice(0, MOST_GROUPS)
    .map((group) => ({ ...item(group), iconId: group.iconId >>> 0 || undefined, serverUniqueId }));
}

function contactFacts(node: TreeNode) {
  const status = findContact(nodes.uniqueIdOf(node))?.status;
  return { isFriend: status === 'friend', isBlocked: status === 'blocked' };
}

async function clientFacts(node: TreeNode): Promise<entries.ClientFacts> {
  const isMember = (id: number) => node.meta?.serverGroups?.some((own) => Number(own) === id);
  const [serverGroups, channelGroups] = await Promise.all([
    groupEntries('server', ({ id, name }) => ({
      id: `user.serverGroup.toggle.${id}`,
      label: isMember(id) ? `✓ ${name}` : name,
    })),
    groupEntries('channel', ({ id, name }) => ({ id: `user.channelGroup.set.${id}`, label: name })),
  ]);
  const isMuted = Boolean(mainStore().clientAudio[nodes.clientIdOf(node) ?? 0]?.muted);
  return { ...contactFacts(node), isMuted, moveTargets: moveTargets(), serverGroups, channelGroups };
}

async function hasBans(uniqueId: string): Promise<boolean> {
  return (await bansOf(uniqueId).catch(() => [])).length > 0;
}

async function entriesOf(node: TreeNode): Promise<MenuItem[]> {
  if (nodes.isOffline(node)) {
    const uniqueId = nodes.uniqueIdOf(node);
    // A ban that nobody can rule out yet may be lifted: that looks again.
    const isBanned = uniqueId !== undefined && isConnected() && (await soon(hasBans(uniqueId), true));
    return entries.offlineClientEntries(node, contactFacts(node), isBanned);
  }
  if (node.type === 'server') return entries.serverEntries();
  if (node.type === 'bot') return entries.botEntries(node, moveTargets());
  return node.type === 'user' ? entries.clientEntries(node, await clientFacts(node)) : entries.channelEntries(node);
}

/** The menu closes when the node is gone: its number may be another's by then, and mean nothing on another server. */
async function offer(items: MenuItem[] | Promise<MenuItem[]>, node: TreeNode, x: number, y: number): Promise<void> {
  const at = here();
  const id = await whileThere(node, async (gone) => {
    const shown = gated(needingConnection(await items), ownPermissions());
    const chosen = await showMenu(shown, x, y, gone, titleOf(node));
    return gone.aborted ? null : chosen;
  });
  if (id) await handleContextAction(id, node, at);
}

function titleOf(node: TreeNode): string | undefined {
  if (node.type === 'server') return undefined;
  return node.type === 'user' || node.type === 'bot' ? nodes.nicknameOf(node) : nodes.channelLabel(node);
}

export function showTreeMenu(node: TreeNode, x: number, y: number): Promise<void> {
  return offer(entriesOf(node), node, x, y);
}

export function showTreeBackgroundMenu(x: number, y: number): Promise<void> {
  const server: TreeNode = { id: nodes.SERVER_NODE, type: 'server', name: '', parentId: null };
  return offer(entries.backgroundEntries(), server, x, y);
}

/** The client that a link names: its node, or one made up for somebody who has left. */
export function nodeOfClientLink({ clid, uid, name }: ClientLink): TreeNode | undefined {
  const { tree } = mainStore();
  // The id of a client who left passes to the next one who comes.
  const byId = nodes.findClient(tree, clid);
  if (byId && (!uid || (nodes.uniqueIdOf(byId) ?? uid) === uid)) return byId;
  const namesakes = nodes
    .clientNodes(tree)
    .filter((node) => nodes.nicknameOf(node).toLowerCase() === name.toLowerCase());
  const present = uid ? nodes.findClientByUniqueId(tree, uid) : namesakes.length === 1 ? namesakes[0] : undefined;
  if (present || !(uid || name)) return present;
  return {
    id: uid ? `offline-uid-${encodeURIComponent(uid)}` : `offline-nick-${encodeURIComponent(name)}`,
    type: 'user',
    name: name || uid,
    parentId: null,
    flags: ['offline'],
    meta: { offline: true, uid, nickname: name, clid },
  };
}

export async function showClientLinkMenu(link: ClientLink, x: number, y: number): Promise<void> {
  // Most windows do without the tree. Here it tells whether the client is still on the server.
  if (!hasChannelTree()) await loadActiveConnection();
  const node = nodeOfClientLink(link);
  if (node) await showTreeMenu(node, x, y);
}
