// The menus of the tree's nodes and of clients named in the chat. Each shows its menu and does what was chosen.
import { orvaneInvoke } from '../bridge';
import type { PermissionGroupInfo, TreeNode, Visit } from '../contract';
import type { MenuItem } from '../contract/context-menu';
import type { ClientLink } from '../services/chat-text/links';
import { findContact } from '../services/contacts/contacts';
import { isNormalGroup } from '../services/permissions/groups';
import { t } from '../i18n';
import { UNTIL_ANSWERED } from '../lib/endings';
import * as nodes from '../services/tree/nodes';
import { mainStore } from '../store';
import { here, isConnected, isSameVisit, isShown } from '../store/access';
import { loadActiveConnection } from '../store/connection';
import { whileThere } from '../store/endings';
import { hasChannelTree } from '../window/windows';
import { copyUniqueId } from './action';
import { handleContextAction } from './actions';
import { bansOf } from './client-actions';
import * as entries from './node-entries';
import { gated, ownPermissions } from './permissions';
import { entry, only, showMenu } from './show';
import { showAccountMenu } from './small-menus';

const MOST_GROUPS = 40;
const MOST_MOVE_TARGETS = 50;
const PATIENCE_MS = 300;

interface Offer {
  /** With what the server has told until then. */
  entries(): MenuItem[];
  /** What it is asked for. */
  answers?: Promise<void>[];
}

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

function groupEntries(groups: PermissionGroupInfo[], item: (group: PermissionGroupInfo) => MenuItem): MenuItem[] {
  const serverUniqueId = mainStore().serverInfo?.uniqueId || undefined;
  return groups
    .filter(isNormalGroup)
    .slice(0, MOST_GROUPS)
    .map((group) => ({ ...item(group), iconId: group.iconId >>> 0 || undefined, serverUniqueId }));
}

function contactFacts(node: TreeNode) {
  const status = findContact(nodes.uniqueIdOf(node))?.status;
  return { isFriend: status === 'friend', isBlocked: status === 'blocked' };
}

function clientOffer(node: TreeNode): Offer {
  const groups: Record<'server' | 'channel', PermissionGroupInfo[]> = { server: [], channel: [] };
  const ask = async (target: keyof typeof groups) => {
    groups[target] = await orvaneInvoke('permissions:list-groups', target).catch(() => []);
  };
  const isMember = (id: number) => node.meta?.serverGroups?.some((own) => Number(own) === id);
  return {
    entries: () =>
      entries.clientEntries(node, {
        ...contactFacts(node),
        isMuted: Boolean(mainStore().clientAudio[nodes.clientIdOf(node) ?? 0]?.muted),
        moveTargets: moveTargets(),
        serverGroups: groupEntries(groups.server, ({ id, name }) => ({
          id: `user.serverGroup.toggle.${id}`,
          label: isMember(id) ? `✓ ${name}` : name,
        })),
        channelGroups: groupEntries(groups.channel, ({ id, name }) => ({
          id: `user.channelGroup.set.${id}`,
          label: name,
        })),
      }),
    answers: [ask('server'), ask('channel')],
  };
}

function offlineClientOffer(node: TreeNode): Offer {
  const uniqueId = isConnected() ? nodes.uniqueIdOf(node) : undefined;
  // "Unban" is offered until the server has said that there is no ban: it looks for one again.
  let isBanned = uniqueId !== undefined;
  let isOffered = false;
  const ask = async (id: string) =>
    void (isBanned = await bansOf(id, here()).then(
      ({ bans }) => bans.length > 0,
      () => false,
    ));
  return {
    entries: () => {
      // Once shown, the entry stays: else the others would move under the pointer.
      isOffered ||= isBanned;
      return entries.offlineClientEntries(
        node,
        contactFacts(node),
        isOffered && { enabled: isBanned ? undefined : false },
      );
    },
    answers: uniqueId === undefined ? [] : [ask(uniqueId)],
  };
}

function offerOf(node: TreeNode): Offer {
  if (nodes.isOffline(node)) return offlineClientOffer(node);
  if (node.type === 'user') return clientOffer(node);
  if (node.type === 'server') return { entries: entries.serverEntries };
  return {
    entries: () => (node.type === 'bot' ? entries.botEntries(node, moveTargets()) : entries.channelEntries(node)),
  };
}

/**
 * The menu opens after a moment, whatever a slow server still has to tell, and takes that when it comes. It closes when
 * the node is gone: its number may be another's by then, and mean nothing on another server.
 */
async function offer({ answers = [], ...told }: Offer, node: TreeNode, x: number, y: number): Promise<void> {
  const at = here();
  const items = () => gated(needingConnection(told.entries()), ownPermissions());
  const id = await whileThere(node, async (gone) => {
    await Promise.race([Promise.all(answers), new Promise((go) => setTimeout(go, PATIENCE_MS))]);
    const chosen = await showMenu(items(), x, y, gone, {
      title: titleOf(node),
      follow: (show) => answers.forEach((answer) => answer.then(() => show(items()))),
    });
    return gone.aborted ? null : chosen;
  });
  if (id) await handleContextAction(id, node, at);
}

function titleOf(node: TreeNode): string | undefined {
  if (node.type === 'server') return undefined;
  return node.type === 'user' || node.type === 'bot' ? nodes.nicknameOf(node) : nodes.channelLabel(node);
}

export function showTreeMenu(node: TreeNode, x: number, y: number): Promise<void> {
  return offer(offerOf(node), node, x, y);
}

export function showTreeBackgroundMenu(x: number, y: number): Promise<void> {
  const server: TreeNode = { id: nodes.SERVER_NODE, type: 'server', name: '', parentId: null };
  return offer({ entries: entries.backgroundEntries }, server, x, y);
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
  if (present || !name) return present;
  return {
    id: uid ? `offline-uid-${encodeURIComponent(uid)}` : `offline-nick-${encodeURIComponent(name)}`,
    type: 'user',
    name,
    parentId: null,
    flags: ['offline'],
    meta: { offline: true, uid, nickname: name, clid },
  };
}

/** Of somebody on a server that isn't in front, nothing is known but their name: what can be done is done there. */
async function showElsewhereMenu({ uid, name }: ClientLink, at: Visit, x: number, y: number): Promise<void> {
  const { connections, setActiveConnection } = mainStore();
  const tab = connections.find(({ id: connectionId, visit }) => isSameVisit({ connectionId, visit }, at));
  const items = [
    ...only(tab, entry('go', t('context.user.goToServer', { server: tab?.label }), 'connect')),
    entry('copyUid', t('action.copyUniqueId'), 'copy', { enabled: uid !== '' }),
  ];
  const chosen = await showMenu(items, x, y, UNTIL_ANSWERED, { title: name });
  if (chosen === 'go') await setActiveConnection(tab!.id);
  if (chosen === 'copyUid') await copyUniqueId('action.uniqueId', uid);
}

/** `at`: where the text comes from that names them; undefined for the server in front. */
export async function showClientLinkMenu(link: ClientLink, at: Visit | undefined, x: number, y: number): Promise<void> {
  // Most windows do without the tree. Here it tells whether the client is still on the server.
  if (!hasChannelTree()) await loadActiveConnection();
  if (at && !isShown(at)) return showElsewhereMenu(link, at, x, y);
  const node = nodeOfClientLink(link);
  if (node) return showTreeMenu(node, x, y);
  // Somebody of whom the program knows only that a text names them: nothing may be done to them from here.
  if (link.uid && (await showAccountMenu(x, y))) await copyUniqueId('action.uniqueId', link.uid);
}
