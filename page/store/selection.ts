// What is selected in the tree, and what the info panel knows about it.
import { orvaneInvoke } from '../bridge';
import type { BotInfo, ChannelInfo, Person, TreeNode, TreeNodeType, UserInfo } from '../contract';
import { readFlag } from '../lib/settings';
import * as nodes from '../services/tree/nodes';
import { tell } from '../window/tell';
import { hasRoute } from '../window/windows';
import { get, sameConnection, set } from './access';
import { knownBots } from './bot';
import { offerChat } from './chat';
import { botPlaceholder, channelPlaceholder, userPlaceholder } from './placeholders';
import { NODE_CHOSEN } from './told';

const FOLLOW_CHANNEL_KEY = 'orvane.settings.chat.switchChannel';
const FOLLOW_CLIENT_KEY = 'orvane.settings.chat.switchClient';

const NO_INFO = {
  channelInfo: null as ChannelInfo | null,
  userInfo: null as UserInfo | null,
  botInfo: null as BotInfo | null,
};

export const NOTHING_SELECTED = {
  ...NO_INFO,
  selectedNodeId: null as string | null,
  /** Clients and bots only. */
  selectedNodeIds: [] as string[],
};

export const selectionSlice = {
  ...NOTHING_SELECTED,
  sidePanelView: 'info' as 'info' | 'chat',

  selectNode,
  setSidePanelView: (sidePanelView: 'info' | 'chat'): void => set({ sidePanelView }),

  toggleNodeSelection(id: string): void {
    if (!isClient(id)) return;
    const ids = get().selectedNodeIds.filter(isClient);
    const selectedNodeIds = ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];
    set({ selectedNodeIds, selectedNodeId: selectedNodeIds.at(-1) ?? id });
    void showSelected();
  },
  /** Whoever adds some at every moment calls `showSelected` once, at the end. */
  addNodesToSelection(ids: string[]): void {
    const added = ids.filter(isClient);
    if (added.length === 0) return;
    set({ selectedNodeId: added.at(-1), selectedNodeIds: [...new Set([...get().selectedNodeIds, ...added])] });
  },
  showSelected,
  /** Whom moving this node moves: all that are selected, when it is one of them. */
  peopleToMove(node: TreeNode): Person[] {
    const { selectedNodeIds, tree } = get();
    const moved = selectedNodeIds.includes(node.id)
      ? selectedNodeIds.flatMap((id) => nodes.findNode(tree, id) ?? [])
      : [node];
    return moved.flatMap((one) => nodes.personOf(one) ?? []);
  },
};

const isClient = (id: string) => nodes.isClientNode(nodes.findNode(get().tree, id));
const showInfo = (info: Partial<typeof NO_INFO>) => set({ ...NO_INFO, ...info });
const orNothing = <T>(asked: Promise<T>) => asked.catch(() => null);

/** Asked after every wait: whether the selection that started the work still stands. */
type IsCurrent = () => boolean;
let newestSelection = 0;

export async function selectNode(id: string, type: TreeNodeType, turnsChat = true): Promise<void> {
  const { botInfo, tree } = get();
  if (botInfo && nodes.parentOf(tree, botInfo.id)?.id === id)
    return set({ selectedNodeId: botInfo.id, sidePanelView: 'info' });
  set({ selectedNodeId: id, selectedNodeIds: type === 'user' || type === 'bot' ? [id] : [] });
  await showSelected(type, turnsChat);
}

function turnChatTo(id: string): void {
  const node = nodes.findNode(get().tree, id);
  if (knownBots.has(id) || (node && nodes.isBotCandidate(node))) return;
  const place = isClient(id) ? nodes.parentOf(get().tree, id) : node;
  if (place && readFlag(isClient(id) ? FOLLOW_CLIENT_KEY : FOLLOW_CHANNEL_KEY, true)) offerChat(place);
}

async function showSelected(
  type = nodes.findNode(get().tree, get().selectedNodeId)?.type,
  turnsChat = false,
): Promise<void> {
  const { selectedNodeId: id, activeConnectionId } = get();
  if (!id || !type) return;
  set({ sidePanelView: 'info' });
  if (hasRoute()) return tell(NODE_CHOSEN, { id, type, connectionId: activeConnectionId, turnsChat });
  if (turnsChat) turnChatTo(id);

  const mine = ++newestSelection;
  const stillHere = sameConnection();
  const isCurrent = () => mine === newestSelection && stillHere() && get().selectedNodeId === id;
  const load = { server: loadServer, channel: loadChannel, spacer: loadChannel, user: loadClient, bot: loadBot }[type];
  await Promise.all([orNothing(orvaneInvoke('connection:select-node', id)), load(id, isCurrent)]);
}

async function loadServer(): Promise<void> {
  showInfo({});
  await get().loadServerInfo();
}

async function loadChannel(id: string, isCurrent: IsCurrent): Promise<void> {
  const { channelInfo: shown, tree } = get();
  const node = nodes.findNode(tree, id);
  showInfo({ channelInfo: shown?.id === id ? shown : node ? channelPlaceholder(node) : null });
  for (const command of ['connection:get-channel-info', 'connection:refresh-channel-info'] as const) {
    const channelInfo = isCurrent() && (await orNothing(orvaneInvoke(command, id)));
    if (channelInfo && isCurrent()) showInfo({ channelInfo });
  }
}

async function askAsBot(
  command: 'connection:get-bot-info' | 'connection:load-bot-info',
  id: string,
  isCurrent: IsCurrent,
): Promise<boolean> {
  const botInfo = isCurrent() && (await orNothing(orvaneInvoke(command, id)));
  if (!botInfo || !isCurrent()) return false;
  knownBots.add(id);
  showInfo({ botInfo });
  return true;
}

async function loadBot(id: string, isCurrent: IsCurrent): Promise<void> {
  const { botInfo: shown, tree } = get();
  const node = nodes.findNode(tree, id);
  showInfo({ botInfo: shown?.id === id ? shown : node ? botPlaceholder(node) : null });
  await askAsBot('connection:get-bot-info', id, isCurrent);
  const loaded = await askAsBot('connection:load-bot-info', id, isCurrent);
  if (loaded || !isCurrent() || get().botInfo?.botDatabaseId) return;
  // The server tells nothing of its player, so it is shown like anybody else.
  knownBots.delete(id);
  await loadUser(id, isCurrent);
}

async function loadUser(id: string, isCurrent: IsCurrent): Promise<void> {
  const { userInfo: shown, tree } = get();
  const node = nodes.findNode(tree, id);
  showInfo({ userInfo: shown?.id === id ? shown : node ? userPlaceholder(node, nodes.parentOf(tree, id)) : null });
  for (const command of ['connection:get-user-info', 'connection:refresh-user-info'] as const) {
    const userInfo = isCurrent() && (await orNothing(orvaneInvoke(command, id)));
    if (userInfo && isCurrent()) takeUserInfo(userInfo);
  }
}

async function loadClient(id: string, isCurrent: IsCurrent): Promise<void> {
  const node = nodes.findNode(get().tree, id);
  const mayBeBot = knownBots.has(id) || (node && nodes.isBotCandidate(node));
  if (!mayBeBot) return loadUser(id, isCurrent);
  if (!(await askAsBot('connection:get-bot-info', id, isCurrent)) && isCurrent()) await loadUser(id, isCurrent);
  await askAsBot('connection:load-bot-info', id, isCurrent);
}

export function takeChannelInfo(channelInfo: ChannelInfo): void {
  if (channelInfo.id === get().selectedNodeId) set({ channelInfo });
}

export function takeUserInfo(userInfo: UserInfo): void {
  if (userInfo.id === get().selectedNodeId && !get().botInfo) set({ userInfo });
}

/** After a new tree: what was selected may have gone. */
export function reconcileSelection(oldTree: TreeNode[]): void {
  const { tree, selectedNodeId, selectedNodeIds, userInfo } = get();
  // A newcomer may have got the number, and with it the node's id, of somebody who has left.
  const isGone = (id: string | null) => {
    const [before, now] = [nodes.findNode(oldTree, id), nodes.findNode(tree, id)];
    return before !== undefined && (!now || nodes.uniqueIdOf(now) !== nodes.uniqueIdOf(before));
  };
  for (const id of knownBots) if (!nodes.findNode(tree, id) || isGone(id)) knownBots.delete(id);
  const staying = selectedNodeIds.filter((id) => isClient(id) && !isGone(id));
  if (isGone(selectedNodeId) && staying.length === 0) {
    if (hasRoute()) return set(NOTHING_SELECTED);
    // Nobody asked for it, so the chat that the user may be writing in stays.
    set({ ...NOTHING_SELECTED, selectedNodeId: nodes.SERVER_NODE });
    return void orNothing(orvaneInvoke('connection:select-node', nodes.SERVER_NODE));
  }
  const selected = isGone(selectedNodeId) ? staying.at(-1)! : selectedNodeId;
  if (staying.length < selectedNodeIds.length) set({ selectedNodeId: selected, selectedNodeIds: staying });
  const node = nodes.findNode(tree, selected);
  if (node && userInfo && isGone(userInfo.id)) {
    showInfo({ userInfo: userPlaceholder(node, nodes.parentOf(tree, node.id)) });
    return void orNothing(orvaneInvoke('connection:refresh-user-info', node.id)).then(
      (info) => info && takeUserInfo(info),
    );
  }
  const isRecording = nodes.hasFlag(node, 'recording');
  if (node && userInfo?.id === node.id && Boolean(userInfo.isRecording) !== isRecording)
    set({ userInfo: { ...userInfo, isRecording } });
}
