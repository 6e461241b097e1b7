// The tabs, and the state of the active one.
import { orvaneInvoke, type Question } from '../bridge';
import type {
  ConnectionsSnapshot,
  ConnectionState,
  ConnectionTabInfo,
  ConnectRequest,
  DisconnectNotice,
  ServerInfo,
} from '../contract';
import { t } from '../i18n';
import { storeSightings } from '../services/contacts/contacts';
import { showOsNotification } from '../services/events/notifications';
import {
  applyNicknameToIdentity,
  askNickname,
  FALLBACK_NICKNAME,
  firstRealNickname,
  lastNickname,
  rememberNickname,
} from '../services/profiles/nickname';
import { SERVER_NODE } from '../services/tree/nodes';
import { hasRoute, isMainWindow } from '../window/windows';
import { get, isConnected, refresh, sameConnection, set, tabOf } from './access';
import { chatOfConnections, labelServerChat, loadShownChat } from './chat';
import { forgetClosed, noteSeen, recomputeClientAudio } from './client-audio';
import { pushError } from './event-log';
import { goTo, tabAt } from './go-to';
import { hearMissed } from './incoming';
import { forgetLeft } from './kept';
import { dropRequests } from './moderation';
import { countOfflineMessages } from './offline-messages';
import { NOTHING_SELECTED, selectNode } from './selection';
import { brokenOff, confirmLeaving } from './transfers';
import { collapsedAfter, greetContacts, NO_TREE, takeTree } from './tree';
import { readCachedTree } from './tree-cache';
import { refreshVoiceState } from './voice';

type ConnectionNotice = DisconnectNotice & { connectionId?: string };

export const connectionSlice = {
  connectionState: 'disconnected' as ConnectionState,
  connections: [] as ConnectionTabInfo[],
  activeConnectionId: null as string | null,
  serverInfo: null as Omit<ServerInfo, 'onlineSince'> | null,
  /** Apart from the rest: it changes every second, and alone it must not draw the window anew. */
  serverUptime: '',
  statusText: statusTextOf('disconnected'),
  disconnectNotice: null as ConnectionNotice | null,
  /** Other servers' last words, to be shown after that one. */
  furtherNotices: [] as ConnectionNotice[],

  connect,
  reloadActiveConnectionUi,
  loadServerInfo,
  clearDisconnectNotice: (): void => set(withNextNotice()),

  /** From a server that doesn't let the user in to the one that they left for it. */
  async goBack({ id, visit }: ConnectionTabInfo): Promise<void> {
    await orvaneInvoke('connection:go-back', { connectionId: id, visit });
    if (get().disconnectNotice?.connectionId === id) set(withNextNotice());
    await reloadActiveConnectionUi();
  },
  async disconnect(connectionId?: string): Promise<void> {
    connectionId ??= get().activeConnectionId ?? undefined;
    if (brokenOff(connectionId) && !(await confirmLeaving(connectionId))) return;
    const { connections, activeConnectionId } = get();
    const stillHere = sameConnection();
    const asked = orvaneInvoke('connection:disconnect', connectionId ? { connectionId } : undefined);
    // As the back end will: until it has answered, a click on the old tree would act on the next server.
    const staying = connections.filter(({ id }) => id !== connectionId);
    const next = staying.find(({ id }) => id === activeConnectionId) ?? staying.at(-1);
    takeSnapshot({ connections: staying, activeConnectionId: next?.id ?? null });
    try {
      await asked;
      set(withNextNotice());
    } finally {
      await reloadUnless(() => next?.id === activeConnectionId && stillHere());
    }
  },
  async disconnectAll(): Promise<void> {
    if (brokenOff() && !(await confirmLeaving())) return;
    const stillHere = sameConnection();
    set({ disconnectNotice: null, furtherNotices: [] });
    await orvaneInvoke('connection:disconnect-all');
    await reloadUnless(stillHere);
  },
  async setActiveConnection(connectionId: string): Promise<void> {
    const { activeConnectionId, connections } = get();
    if (connectionId === activeConnectionId || !connections.some(({ id }) => id === connectionId)) return;
    const asked = refreshTabs(['connection:set-active', { connectionId }]);
    // Not only with the answer: until then a click on the old server's tree would act on the new one.
    takeSnapshot({ connections, activeConnectionId: connectionId });
    await asked;
    await loadActiveConnection();
  },
};

export function statusTextOf(state: ConnectionState): string {
  return {
    connected: t('status.connected'),
    connecting: t('status.connecting'),
    reconnecting: t('status.reconnecting'),
    error: t('status.connectionFailed'),
    disconnected: t('status.disconnected'),
  }[state];
}

const stateFields = (state: ConnectionState) => ({ connectionState: state, statusText: statusTextOf(state) });

/** Nothing when the user cancels. */
export async function askForNickname(identityId?: string): Promise<string | undefined> {
  const nickname = await askNickname();
  if (nickname) await applyNicknameToIdentity(nickname, identityId).catch(() => {});
  return nickname;
}

/** Whoever asked for the connection: the server's last tree stands in for the one to come. */
function showConnecting(address: string): void {
  const cached = get().tree.length === 0 && get().followsTree ? readCachedTree(address) : undefined;
  set({ ...stateFields('connecting'), ...withNextNotice(), ...(cached && { tree: cached, treeFromCache: true }) });
}

/** Ends when the back end has begun to connect. False when nothing was begun; a failure is thrown. */
export async function connect({
  skipNicknamePrompt,
  forgetsNickname,
  showsFailure,
  ...request
}: ConnectRequest & {
  skipNicknamePrompt?: boolean;
  /** The name holds for this connection only. */
  forgetsNickname?: boolean;
  /** Whoever asks shows why it failed; otherwise the log does. */
  showsFailure?: boolean;
}): Promise<boolean> {
  if (!request.newTab && get().connectionState === 'connecting') return false;
  const { address, identityId, newTab } = request;
  const there = newTab ? undefined : tabAt(address, identityId);
  // Where the same person has lost that server they come back to it, and leave no other one.
  const lost = newTab || there ? undefined : tabAt(address, identityId, { lost: true });
  const left = newTab ? undefined : (lost?.id ?? request.connectionId ?? get().activeConnectionId);
  if (there && there.id !== left) return goTo(there.id, request).then(() => true);
  const mayAsk = !skipNicknamePrompt && !request.useForumIdentity;
  const nickname =
    firstRealNickname(request.nickname, lastNickname()) ??
    (mayAsk ? await askForNickname(request.identityId) : request.nickname.trim() || FALLBACK_NICKNAME);
  if (!nickname) return false;
  if (left && brokenOff(left) && !(await confirmLeaving(left))) return false;
  if (left) request.connectionId = left; // another one may have come to the front since
  if (!forgetsNickname) rememberNickname(nickname);

  const { sidePanelView, activeConnectionId } = get();
  if (left === activeConnectionId) showConnecting(address);
  try {
    await orvaneInvoke('connection:connect', { ...request, nickname });
  } catch (error) {
    // A refused request leaves a connection that was up as it is.
    const { connections, activeConnectionId } = get();
    const stillUp = connections.some(({ id, state }) => id === activeConnectionId && state === 'connected');
    if (!request.newTab) set(stillUp ? stateFields('connected') : { ...stateFields('error'), ...NO_TREE });
    set({ statusText: t('status.connectionFailed') });
    if (!showsFailure) pushError(error);
    throw error;
  }
  await reloadActiveConnectionUi();
  if (isConnected()) set({ statusText: t('status.connectedAs', { nickname }) });
  // On a slow start the user has turned to something else meanwhile.
  const hasOpenedChat = sidePanelView === 'info' && get().sidePanelView === 'chat';
  const isElsewhere = hasOpenedChat || (get().selectedNodeId ?? SERVER_NODE) !== SERVER_NODE;
  // Who comes back goes on in the chat that was in front.
  if (!isElsewhere) await selectNode(SERVER_NODE, 'server', false);
  return true;
}

/** The question is one that the snapshot of all tabs answers. */
export const refreshTabs = (question: Question<'connection:list' | 'connection:set-active'>) =>
  refresh('connection:on-connections-changed', question, takeSnapshot);

async function reloadUnless(stillHere: () => boolean): Promise<void> {
  await refreshTabs(['connection:list']);
  if (!stillHere()) await loadActiveConnection();
}

export async function reloadActiveConnectionUi(snapshot?: ConnectionsSnapshot): Promise<void> {
  if (snapshot) takeSnapshot(snapshot);
  else await refreshTabs(['connection:list']);
  await loadActiveConnection();
}

let newestLoad = 0;

export async function loadActiveConnection(): Promise<void> {
  const mine = ++newestLoad;
  const stillHere = sameConnection();
  const isCurrent = () => mine === newestLoad && stillHere();
  await Promise.all([
    refresh('connection:on-state-changed', ['connection:get-state'], (state) => isCurrent() && takeState(state)),
    get().followsTree &&
      refresh('connection:on-tree-changed', ['connection:get-tree'], (tree) => isCurrent() && takeTree(tree)),
    loadServerInfo(),
    refreshVoiceState(),
  ]);
  if (!isCurrent()) return;
  if (isMainWindow()) void hearMissed();
  await askAgain();
}

export function loadServerInfo(): Promise<void> {
  const stillHere = sameConnection();
  return refresh(
    'connection:on-server-info-changed',
    ['connection:get-server-info'],
    (info) => stillHere() && takeServerInfo(info),
  );
}

/** What was asked before the server had accepted us was answered with nothing. */
async function askAgain(): Promise<void> {
  if (hasRoute() || get().activeConnectionId === null) return;
  const stillHere = sameConnection();
  const selectedNodeId = get().selectedNodeId ?? SERVER_NODE;
  set({ selectedNodeId });
  await loadShownChat();
  if (!stillHere() || !isConnected() || get().selectedNodeId !== selectedNodeId) return;
  await orvaneInvoke('connection:select-node', selectedNodeId).catch(() => {});
  await loadServerInfo();
}

/** A tab keeps its id when it enters another server, or as another person: the old chats mean nothing there. */
const withoutMoved = (connections: ConnectionTabInfo[]) =>
  connections.filter((tab) => {
    const { address, identity } = tabOf(tab.id) ?? tab;
    return address === tab.address && identity === tab.identity;
  });

export function takeSnapshot({ connections, activeConnectionId }: ConnectionsSnapshot): void {
  const before = get();
  const staying = withoutMoved(connections);
  forgetLeft(connections);
  const tab = connections.find(({ id }) => id === activeConnectionId);
  const isSameServer = activeConnectionId === before.activeConnectionId && (!tab || staying.includes(tab));
  const tabs = {
    connections,
    activeConnectionId,
    away: tab?.away ? tab.awayMessage?.trim() || true : false,
    ...chatOfConnections(connections, staying, activeConnectionId, isSameServer),
    privilegeKeyPrompts: before.privilegeKeyPrompts.filter((asking) =>
      staying.some(({ id }) => id === asking.connectionId),
    ),
  };
  forgetClosed(staying);
  const isHere = (id: string) => connections.some((tab) => tab.id === id && tab.state === 'connected');
  if (!hasRoute() && before.connections.some(({ id, state }) => state === 'connected' && !isHere(id))) storeSightings();
  // Only the main window records, but the last server may have been left in another one.
  if (activeConnectionId === null && before.activeConnectionId !== null && before.recording)
    void get().toggleRecording();
  if (isSameServer) return set(tabs);
  // The first tab gets its id while the cached tree already stands in for it.
  const keepsTree = before.treeFromCache && before.activeConnectionId === null;
  const left = before.connections.find(({ id }) => id === before.activeConnectionId);
  set({
    ...tabs,
    ...stateFields(tab?.state ?? 'disconnected'),
    ...NOTHING_SELECTED,
    ...(!keepsTree && NO_TREE),
    ...collapsedAfter(left?.address, tab?.address),
    serverInfo: null,
    clientAudio: {},
  });
  if (tab?.state === 'connecting') showConnecting(tab.address);
  dropRequests();
  if (tab?.state === 'connected' && before.unreadOfflineMessages[tab.id] === undefined) void countOfflineMessages();
}

export function takeState(state: ConnectionState): void {
  if (state === get().connectionState) return;
  const ended = state === 'disconnected' || state === 'error';
  set({
    ...stateFields(state),
    ...(ended && { away: false }),
    ...((ended || state === 'reconnecting') && { ...NO_TREE, ...NOTHING_SELECTED, clientAudio: {} }),
  });
  const tab = tabOf(get().activeConnectionId);
  if (tab && state === 'connecting') showConnecting(tab.address);
  if (state !== 'connected') return dropRequests();
  // Trees that came before this were passed over for the cached one.
  if (get().treeFromCache) void loadActiveConnection();
  else void askAgain();
  void countOfflineMessages();
}

export function takeServerInfo(news: ServerInfo | null): void {
  const { onlineSince: serverUptime = '', ...rest } = news ?? {};
  if (serverUptime !== get().serverUptime) set({ serverUptime });
  const serverInfo = news && (rest as Omit<ServerInfo, 'onlineSince'>);
  const known = get().serverInfo;
  if (JSON.stringify(serverInfo) === JSON.stringify(known)) return;
  set({ serverInfo });
  noteSeen(get().activeConnectionId, { serverUid: serverInfo?.uniqueId });
  labelServerChat();
  const anew = serverInfo?.uniqueId !== known?.uniqueId;
  recomputeClientAudio({ anew });
  // What is stored for this server has just replaced the mutes of contacts who came before it was known.
  if (anew && serverInfo && get().tree.length > 0 && !get().treeFromCache && !hasRoute()) greetContacts([]);
}

export function takeDisconnectNotice(notice: ConnectionNotice): void {
  void showOsNotification(notice.title, notice.message, 'disconnect');
  const { disconnectNotice: shown, furtherNotices } = get();
  const isOfAnother = ({ connectionId }: ConnectionNotice) => connectionId !== notice.connectionId;
  if (!shown || shown.reconnecting || !isOfAnother(shown)) return set({ disconnectNotice: notice });
  // That a server will be back is soon old news.
  const further = furtherNotices.filter(isOfAnother);
  set({ furtherNotices: notice.reconnecting ? further : [...further, notice] });
}

function withNextNotice(): Pick<typeof connectionSlice, 'disconnectNotice' | 'furtherNotices'> {
  const [disconnectNotice = null, ...furtherNotices] = get().furtherNotices;
  return { disconnectNotice, furtherNotices };
}
