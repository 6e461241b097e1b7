import { beforeEach, expect, test } from 'vitest';
import { mainStore } from '.';
import type { TreeNode } from '../contract';
import { findContact, setContactStatus, storeSightings } from '../services/contacts/contacts';
import { findNode } from '../services/tree/nodes';
import { backEnd } from '../testing/backEnd';
import { channel, client, homeTree, lateAnswer, serverTree, settled, startConnected } from '../testing/server';
import { useShownPrompt } from '../window/prompt';

const sendTree = (tree: TreeNode[]) => backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree });

beforeEach(startConnected);

test('a new tree keeps every node that did not change', () => {
  const before = mainStore().tree;
  sendTree(homeTree());
  expect(mainStore().tree).toBe(before);
  sendTree(homeTree(client(3, 'Sam')));
  const kept = (id: string) => findNode(mainStore().tree, id) === findNode(before, id);
  expect(['server-root', 'ch-1', 'u-2', 'ch-2'].map(kept)).toEqual([false, false, true, true]);
  sendTree(homeTree(client(3, 'Sam', ['away'])));
  expect(findNode(mainStore().tree, 'u-3')?.flags).toEqual(['away']);
});

test('talking changes the lamps and never the tree, however it is told', () => {
  sendTree(homeTree(client(3, 'Sam')));
  const before = mainStore().tree;
  backEnd.emit('connection:on-talking-changed', { clientId: 2, talking: true, whispering: true });
  expect(mainStore().talkLamps).toEqual({ 'u-2': { talking: true, whispering: true } });
  sendTree(homeTree(client(3, 'Sam', ['talking'])));
  expect(mainStore().talkLamps).toEqual({ 'u-3': { talking: true, whispering: false } });
  expect(mainStore().tree).toBe(before);
});

test('nodes that come again as the same objects keep their lamps and their place', () => {
  const [quiet, talker] = [client(3, 'Sam'), client(4, 'Lou', ['talking'])];
  sendTree(homeTree(client(3, 'Sam'), talker));
  const before = mainStore().tree;
  const again = homeTree(quiet, talker);
  for (let round = 0; round < 2; round++) {
    sendTree(again);
    expect(mainStore().tree).toBe(before);
    expect(mainStore().talkLamps).toEqual({ 'u-4': { talking: true, whispering: false } });
  }
});

test('a volume follows the person, not the client id, and silence stays silence', () => {
  sendTree(homeTree(client(3, 'Sam')));
  mainStore().setClientLocalAudio(3, { volume: 0 });
  sendTree(homeTree(client(3, 'Stranger'), client(4, 'Sam')));
  expect(backEnd.sent('voice:set-client-local-audio').slice(-2)).toMatchObject([
    { clientId: 3, volume: 100 },
    { clientId: 4, volume: 0, uniqueId: 'uid-Sam', serverKey: 'uid:home' },
  ]);
  mainStore().setClientLocalAudio(4, { volume: 100 });
  expect(localStorage.getItem('orvane.settings.clientAudio.home')).toBeNull();
});

test('a blocked contact arrives muted, and pokes nobody', () => {
  setContactStatus('uid-Troll', 'blocked');
  sendTree(homeTree(client(7, 'Troll')));
  backEnd.emit('connection:on-poke', { connectionId: 'a', invokerId: 7, message: 'hey' });
  expect(mainStore().clientAudio[7]?.muted).toBe(true);
  expect(backEnd.sent('app:open-poke-received-window')).toEqual([]);
});

test('somebody muted who gets the number of somebody muted stays so', () => {
  for (const name of ['Troll', 'Pest', 'Troll', 'Pest']) {
    setContactStatus(`uid-${name}`, 'blocked');
    sendTree(homeTree(client(7, name)));
  }
  expect(backEnd.sent('voice:set-client-local-audio').slice(-2)).toMatchObject([
    { uniqueId: 'uid-Troll', muted: true },
    { uniqueId: 'uid-Pest', muted: true },
  ]);
});

test('a blocked contact stays muted when the server tells its name after its tree', () => {
  setContactStatus('uid-Troll', 'blocked');
  backEnd.emit('connection:on-server-info-changed', { serverInfo: null });
  sendTree(homeTree(client(7, 'Troll')));
  backEnd.emit('connection:on-server-info-changed', { serverInfo: { name: 'New', address: 'n', uniqueId: 'new' } });
  expect(backEnd.sent('voice:set-client-local-audio').at(-1)).toMatchObject({ clientId: 7, muted: true });
});

test('a whisper outlives its listener, or what is meant for one would go to all', async () => {
  sendTree(homeTree(client(3, 'Sam')));
  backEnd.emit('voice:on-state-changed', { whisperHeld: true, whisperTarget: { userId: 'u-3', clientIds: [3] } });
  sendTree(homeTree());
  await mainStore().setActiveConnection('b');
  await mainStore().setActiveConnection('a');
  await settled();
  expect(backEnd.sent('voice:set-whisper-held')).toEqual([]);
});

test('a late answer about an earlier selection is dropped, and a client who leaves is no longer selected', async () => {
  const channelInfo = lateAnswer();
  backEnd.answer('connection:get-channel-info', channelInfo.ask);
  backEnd.answer('connection:refresh-user-info', (id) => ({ id, nickname: 'Sam', version: '3.6' }));
  sendTree(homeTree(client(3, 'Sam')));
  void mainStore().selectNode('ch-2', 'channel');
  expect(mainStore().channelInfo).toMatchObject({ name: 'Vault', codec: '…' });
  await mainStore().selectNode('u-3', 'user');
  channelInfo.give({ id: 'ch-2' });
  await settled();
  expect(mainStore()).toMatchObject({ channelInfo: null, userInfo: { version: '3.6' } });
  sendTree(homeTree());
  expect(mainStore()).toMatchObject({ selectedNodeId: 'server-root', selectedNodeIds: [], userInfo: null });
});

test('of several who are chosen, those who stay remain so, also when the last chosen one leaves', async () => {
  sendTree(homeTree(client(3, 'Sam'), client(4, 'Kim'), client(5, 'Lee')));
  await mainStore().selectNode('u-3', 'user');
  for (const id of ['u-4', 'u-5']) mainStore().toggleNodeSelection(id);
  sendTree(homeTree(client(4, 'Kim'), client(5, 'Newcomer')));
  expect(mainStore()).toMatchObject({ selectedNodeId: 'u-4', selectedNodeIds: ['u-4'], userInfo: { id: 'u-4' } });
});

test.each([
  [781, { eventLog: [] }],
  [777, { uiToast: 'Maximale Client-Anzahl im Channel erreicht' }],
  [768, { eventLog: [{ text: 'refused' }] }],
])('a join refused with %i', async (id, outcome) => {
  sendTree(serverTree(channel(1, 'Lobby'), channel(2, 'Vault', [client(1, 'Me', ['self'])], ['password'])));
  backEnd.answer('connection:join-channel', () => Promise.reject(Object.assign(new Error('refused'), { id })));
  await mainStore().joinChannel('ch-1');
  expect(mainStore()).toMatchObject(outcome);
  const asked = useShownPrompt.getState().shown;
  expect(asked?.label.includes('Lobby') ?? false).toBe(id === 781);
  asked?.answer(null);
  // Who is there already needs no password, but may want to stay.
  backEnd.answer('connection:join-channel', null);
  await mainStore().joinChannel('ch-2');
  expect(useShownPrompt.getState().shown).toBeNull();
  expect(backEnd.sent('connection:join-channel')).toHaveLength(2);
});

test('what a join leads to never waits for a slow server', async () => {
  const joined = lateAnswer();
  backEnd.answer('connection:join-channel', joined.ask);
  sendTree(serverTree(channel(1, 'Lobby', [client(1, 'Me', ['self'])]), channel(3, 'Garden')));
  const joining = mainStore().joinChannel('ch-3');
  expect(mainStore().selectedNodeId).toBe('ch-3');
  await mainStore().activateChat('server-root');
  joined.give(null);
  await joining;
  expect(mainStore()).toMatchObject({ sidePanelView: 'chat', activeChatChannelId: 'server-root' });
});

test('collapsed channels are those of one server', async () => {
  mainStore().setTreeNodeCollapsed('ch-1', true);
  await mainStore().setActiveConnection('b');
  expect(mainStore().collapsedTreeNodes).toEqual([]);
  await mainStore().setActiveConnection('a');
  expect(mainStore().collapsedTreeNodes).toEqual(['ch-1']);
});

test('stored volumes and blocked contacts count on the connections in the background too', () => {
  const sentTo = (clientId: number) =>
    backEnd
      .sent('voice:set-client-local-audio')
      .findLast((sent) => (sent as { clientId: number }).clientId === clientId);
  const arrive = (...guests: TreeNode[]) =>
    backEnd.emit('connection:on-tree-changed', { connectionId: 'b', tree: homeTree(...guests) });
  setContactStatus('uid-Troll', 'blocked');
  backEnd.emit('connection:on-server-info-changed', { connectionId: 'b', serverInfo: { uniqueId: 'away' } });
  arrive(client(7, 'Troll'));
  expect(sentTo(7)).toMatchObject({ muted: true, connectionId: 'b' });
  storeSightings();
  expect(findContact('uid-Troll')!.lastSeenServer).toBe('Home');
  arrive(client(7, 'Friend'));
  expect(sentTo(7)).toMatchObject({ muted: false, connectionId: 'b' });
});
