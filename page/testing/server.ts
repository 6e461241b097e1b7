// A made-up server behind the made-up back end, for tests of the store and of what stands on it.
import type { ChatMessage, ConnectionState, ServerInfo, TreeNode } from '../contract';
import { mainStore, useMainStore } from '../store';
import { backEnd } from './backEnd';

export function client(id: number, nickname: string, flags: string[] = []): TreeNode {
  const meta = { clid: id, uid: `uid-${nickname}`, nickname, talking: flags.includes('talking') };
  return { id: `u-${id}`, type: 'user', name: nickname, parentId: null, flags, meta };
}

export function channel(id: number, name: string, children: TreeNode[] = [], flags: string[] = []): TreeNode {
  const placed = children.map((child) => ({ ...child, parentId: `ch-${id}` }));
  return { id: `ch-${id}`, type: 'channel', name, parentId: 'server-root', flags, children: placed };
}

export const serverTree = (...children: TreeNode[]): TreeNode[] => [
  { id: 'server-root', type: 'server', name: 'Home', parentId: null, children },
];

export const homeTree = (...guests: TreeNode[]) =>
  serverTree(
    channel(1, 'Lobby', [client(1, 'Me', ['self']), client(2, 'Kim'), ...guests]),
    channel(2, 'Vault', [], ['password']),
  );

export function message(id: string, channelId: string, more: Partial<ChatMessage> = {}): ChatMessage {
  return { id, channelId, timestamp: 1, author: 'Kim', text: id, connectionId: 'a', ...more };
}

export function tabs(
  activeConnectionId: string | null,
  ids = ['a', 'b'],
  state: ConnectionState = 'connected',
  visit?: number,
) {
  const microphone = (id: string) => (id === activeConnectionId ? ('on' as const) : ('off' as const));
  return {
    activeConnectionId,
    connections: ids.map((id) => ({
      id,
      label: id,
      address: `${id}.test`,
      state,
      visit,
      microphone: microphone(id),
    })),
  };
}

/** Lets every answer that is ready arrive. */
export const settled = () => new Promise((done) => setTimeout(done));

/** An answer that the test gives when it likes. */
export function lateAnswer() {
  let give!: (answer: any) => void;
  const promise = new Promise<any>((resolve) => (give = resolve));
  return { ask: () => promise, give };
}

const HOME: ServerInfo = {
  name: 'Home',
  address: 'a.test',
  uniqueId: 'home',
  version: '3.13.7',
  onlineSince: '3 Stunden',
  currentClients: 2,
  maxClients: 32,
  channelCount: 2,
  bannerMode: 2,
  bannerInterval: 0,
};

export function answerAsServer(): void {
  backEnd.answer('connection:list', tabs('a'));
  backEnd.answer('connection:set-active', ({ connectionId }) => tabs(connectionId));
  backEnd.answer('connection:get-state', 'connected');
  backEnd.answer('connection:get-tree', () => homeTree());
  backEnd.answer('connection:get-server-info', HOME);
  backEnd.answer('chat:get-messages', []);
}

/** A fresh store after its start, with whatever the back end answers. */
export async function startStore(): Promise<void> {
  useMainStore.setState(useMainStore.getInitialState(), true);
  await mainStore().bootstrap();
}

/** Connected to the tabs "a", which is active, and "b". */
export function startConnected(): Promise<void> {
  answerAsServer();
  return startStore();
}
