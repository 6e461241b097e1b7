// The server that this window shows: the one that its route names, else the active one. Whatever a window asks, sends
// and hears goes through here, so that none acts on another server than the one it shows.
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { create } from 'zustand';
import { isOrvaneAvailable, leaveWindow, orvaneFollow, orvaneInvoke, orvaneOn } from '../bridge';
import type {
  Answer,
  CommandChannel,
  ConnectionsSnapshot,
  ConnectionState,
  ConnectionTabInfo,
  EventArgument,
  EventChannel,
  Payload,
  TreeNode,
  Visit,
} from '../contract';
import { eventBelongsToPinnedConnection, treeForPinnedConnection } from '../contract/pinned';
import { t } from '../i18n';
import { useDraft } from '../ui/use-draft';
import { draftPlace, holdsDraft, useForm } from './drafts';
import { type Opening, openingNow, useOpening } from './route';
import { allDone } from './use-action';

const ENDED: readonly (ConnectionState | undefined)[] = [undefined, 'disconnected', 'error'];

/** `isActing`: something in the view acts on the connection. */
const useKnown = create(() => ({ snapshot: null as ConnectionsSnapshot | null, isActing: false }));

const NOWHERE: ConnectionsSnapshot = { connections: [], activeConnectionId: null };

const hasServer = (state?: ConnectionState) => state === 'connected' || state === 'reconnecting';
const take = (snapshot: ConnectionsSnapshot) => useKnown.setState({ snapshot });

let users = 0;
let stopFollowing: (() => void) | undefined;

function endUnlessUsed(): void {
  if (users > 0) return;
  stopFollowing?.();
  stopFollowing = undefined;
  useKnown.setState({ snapshot: null, isActing: false });
}

/** In a window that shows one it begins before anything is drawn, so that the view needn't wait. */
export function followServers(): () => void {
  users++;
  stopFollowing ??= orvaneFollow('connection:on-connections-changed', ['connection:list'], take, () => take(NOWHERE));
  return () => {
    users--;
    queueMicrotask(endUnlessUsed); // a view that takes this one's place goes on with what is known
  };
}

function act(): () => void {
  useKnown.setState({ isActing: true });
  return followServers();
}

const pinnedIn = (query: URLSearchParams) => query.get('connectionId')?.trim() || null;

/** The tab in which a pinned window has last had its server. */
const homes = new WeakMap<Opening, ConnectionTabInfo>();

/**
 * The active tab, or that of a pinned window: the tab that its route names while that is at the same server, else
 * another one of the same person there. Whoever was thrown out comes back in a new tab, and goes on with what they were
 * writing; somebody's second identity must not speak for the first.
 */
function tabOf(opening: Opening, snapshot: ConnectionsSnapshot | null): ConnectionTabInfo | undefined {
  const { connections = [], activeConnectionId } = snapshot ?? {};
  const pinned = pinnedIn(opening.query);
  if (!pinned) return connections.find(({ id }) => id === activeConnectionId);
  const home = homes.get(opening);
  const there = connections.filter(
    ({ address, identity }) => !home || (address === home.address && identity === home.identity),
  );
  const named = there.find(({ id }) => id === (home?.id ?? pinned));
  const tab = hasServer(named?.state) ? named : ((home && there.find(({ state }) => hasServer(state))) ?? named);
  if (tab && hasServer(tab.state)) homes.set(opening, tab);
  return tab;
}

/**
 * A window that was opened for one connection goes with it, unless something is written there that was not sent.
 * Called once, for the life of the window.
 */
export function closeWithPinnedConnection(): void {
  if (!isOrvaneAvailable()) return;
  const closeIf = async (ended: (opening: Opening) => boolean) => {
    const isOver = () => pinnedIn(openingNow().query) && ended(openingNow()) && !holdsDraft();
    if (!isOver()) return;
    await allDone();
    if (isOver()) await leaveWindow();
  };
  const take = (snapshot: ConnectionsSnapshot) => closeIf((opening) => ENDED.includes(tabOf(opening, snapshot)?.state));
  // It may have ended while the window was loading.
  orvaneFollow('connection:on-connections-changed', ['connection:list'], take);
  orvaneOn('connection:on-state-changed', (event) => {
    if (typeof event !== 'object' || !ENDED.includes(event.state)) return;
    closeIf((opening) => event.connectionId === (homes.get(opening)?.id ?? pinnedIn(opening.query)));
  });
}

/** Asks about the window's connection. */
export type ConnectionCall = <C extends CommandChannel>(
  channel: C,
  ...[payload]: undefined extends Payload<C> ? [payload?: Payload<C>] : [Payload<C>]
) => Promise<Answer<C>>;

let shown = { subject: '', left: new AbortController() };

function leftSignalOf(subject: string): AbortSignal {
  if (shown.subject !== subject) {
    const { left } = shown;
    shown = { subject, left: new AbortController() };
    queueMicrotask(() => left.abort()); // not while a view is being drawn
  }
  return shown.left.signal;
}

/** It stays with that visit: later the program refuses the call, whatever server the tab has entered since. */
const callTo = (at: Visit): ConnectionCall =>
  (async (channel: CommandChannel, payload?: object) => {
    if (!at.connectionId) throw new Error(t('event.noServer'));
    return orvaneInvoke(channel, { ...payload, ...at } as never);
  }) as ConnectionCall;

export interface WindowConnection {
  /** Null while the window has no server to show. */
  id: string | null;
  /** Also once the window has lost it. */
  tab: ConnectionTabInfo | undefined;
  /** False also while the connection is being restored. */
  connected: boolean;
  /** Changes with the server, also when the same tab enters another one. */
  visit: string;
  /** The same for a command's payload. */
  at: Visit;
  /** Ends when the window shows another server or is opened on something else, and with it the questions about this. */
  left: AbortSignal;
  /** Names the visit, also for actions that are taken after the window has turned to another server. */
  call: ConnectionCall;
}

function useShownTab() {
  const opening = useOpening();
  const snapshot = useKnown((known) => known.snapshot);
  const tab = tabOf(opening, snapshot);
  const id = tab && hasServer(tab.state) ? tab.id : null;
  const isLost = id === null && homes.has(opening);
  // A pinned window goes on showing what it knew of a server that it has lost.
  return { tab, id, isLost, shownTab: isLost ? homes.get(opening) : tab };
}

/** For what is around the view: the name of the server on which some part of it acts, "" for none. */
export function useServerOfView(): { server: string; isLost: boolean } {
  const { id, isLost, shownTab } = useShownTab();
  const isActing = useKnown((known) => known.isActing);
  return { server: (isActing && (id !== null || isLost) && shownTab?.label) || '', isLost };
}

export function useWindowConnection(): WindowConnection {
  useEffect(act, []);
  const { hash } = useOpening();
  const { tab, id, isLost, shownTab } = useShownTab();
  const visit = id === null ? undefined : tab?.visit;
  const at = useMemo(() => ({ connectionId: id ?? undefined, visit }), [id, visit]);
  const call = useMemo(() => callTo(at), [at]);
  return {
    id,
    tab: shownTab,
    connected: tab?.state === 'connected',
    visit: isLost ? `${shownTab?.id}/${shownTab?.visit}` : `${id}/${visit}`,
    at,
    left: leftSignalOf(`${id}/${visit} ${hash}`),
    call,
  };
}

/** A view begins with it: what is written in a form belongs to a server from the first letter on. */
export function useKnowsServer(): boolean {
  useEffect(followServers, []);
  return useKnown(({ snapshot }) => snapshot !== null);
}

type About = readonly (string | number | null | undefined)[];

/** Where a form about something on the window's server is kept: for that server and for who writes there. */
export function useServerPlace(about: About): string {
  const { tab } = useWindowConnection();
  return draftPlace(tab, ...about);
}

export const useServerForm = <Form extends string | object>(about: About, empty: Form) =>
  useForm(useServerPlace(about), empty);

/** An editor of something that the server has: of what is written there it knows in whose place. */
export function useServerDraft<Fields extends object>(about: About, defaults: Fields) {
  const place = useServerPlace(about);
  const baseline = useState<Partial<Fields>>();
  const draft = useDraft(defaults, baseline, useForm<Partial<Fields>>(place, {}, baseline[0]));
  return { ...draft, place };
}

/** Tells whether an event is about the window's connection. */
function useOurs(): (event: unknown) => boolean {
  const { id } = useWindowConnection();
  const named = pinnedIn(useOpening().query);
  const pinned = named && (id ?? named);
  return useCallback(
    (event) => {
      const named = (event as { connectionId?: string } | null)?.connectionId;
      return eventBelongsToPinnedConnection(named, pinned) && (!named || named === id);
    },
    [pinned, id],
  );
}

/** Hears an event of the window's connection only. */
export function useConnectionEvent<C extends EventChannel>(channel: C, take: (argument: EventArgument<C>) => void) {
  const isOurs = useOurs();
  const newest = useRef(take);
  newest.current = take;
  useEffect(() => orvaneOn(channel, (event) => isOurs(event) && newest.current(event)), [channel, isOurs]);
}

/** What the back end tells of the window's connection: its answer, and then each news. */
function useTold<News extends EventChannel, Asked extends CommandChannel, T>(
  channel: News,
  question: Asked,
  read: (told: EventArgument<News> | Answer<Asked>) => T | null | undefined,
): T | undefined {
  const { at, connected, visit } = useWindowConnection();
  const isOurs = useOurs();
  const [held, setHeld] = useState<{ visit: string; value: T }>();
  useEffect(() => {
    if (!connected) return;
    const take = (told: EventArgument<News> | Answer<Asked>) => {
      const value = read(told);
      if (value != null) setHeld({ visit, value });
    };
    return orvaneFollow(channel, [question, at] as never, take, undefined, isOurs);
  }, [channel, question, read, at, connected, visit, isOurs]);
  return held?.visit === visit ? held.value : undefined;
}

const NO_TREE: TreeNode[] = [];
const treeIn = (told: unknown) => treeForPinnedConnection(told);
const serverInfoIn = (told: EventArgument<'connection:on-server-info-changed'> | null) =>
  told && 'serverInfo' in told ? told.serverInfo : told;

/** The channel tree of the window's connection. A large one comes ten times a second: only for windows that show it. */
export const useTree = () => useTold('connection:on-tree-changed', 'connection:get-tree', treeIn) ?? NO_TREE;

export const useServerInfo = () =>
  useTold('connection:on-server-info-changed', 'connection:get-server-info', serverInfoIn);
