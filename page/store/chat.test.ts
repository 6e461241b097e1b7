import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { mainStore } from '.';
import type { ConnectionState } from '../contract';
import { upsertContact, getDefaults } from '../services/contacts/contacts';
import { backEnd } from '../testing/backEnd';
import {
  channel,
  homeTree,
  lateAnswer,
  message,
  serverTree,
  settled,
  startConnected,
  startStore,
  tabs,
} from '../testing/server';
import { dropDraft, keepDraft } from '../window/drafts';
import { showWaitingChat } from './chat';
import { draftIn, draftPlace } from './drafts';
import { brokenOff } from './transfers';

const receive = (...args: Parameters<typeof message>) => backEnd.emit('chat:on-message', message(...args));
const shownIds = () => mainStore().chatMessages.map(({ id }) => id);

beforeEach(async () => {
  await startConnected();
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  mainStore().setChatInFront(true);
});

test('the chat is that of the place that is looked at, but a private one and a half-written text stay in front', async () => {
  const look = async () => {
    const seen = [];
    for (const [id, type] of [
      ['u-2', 'user'],
      ['server-root', 'server'],
      ['ch-2', 'channel'],
    ] as const) {
      await mainStore().selectNode(id, type);
      seen.push(mainStore().activeChatChannelId);
    }
    return seen;
  };
  expect(await look()).toEqual(['ch-1', 'server-root', 'ch-2']);
  backEnd.emit('connection:on-state-changed', { connectionId: 'a', state: 'disconnected' });
  await mainStore().connect({ address: 'a', nickname: 'Me' });
  expect(mainStore()).toMatchObject({ selectedNodeId: 'server-root', activeChatChannelId: 'ch-2' });
  keepDraft(draftPlace(mainStore(), 'ch-2'), 'half a sen');
  expect(await look()).toEqual(Array(3).fill('ch-2'));
  await mainStore().activateChat('pm-uid-uid-Kim', 'Kim');
  expect(await look()).toEqual(Array(3).fill('pm-uid-uid-Kim'));

  await mainStore().closeChat('ch-2');
  await mainStore().closeChat('pm-uid-uid-Kim');
  expect(mainStore().activeChatChannelId).toBe(mainStore().chatTabs[0]);
  await mainStore().activateChat('ch-2');
  expect(draftIn(draftPlace(mainStore(), 'ch-2'))).toBe('');
  localStorage.setItem('orvane.settings.chat.switchChannel', 'false');
  await mainStore().joinChannel('ch-1');
  expect(mainStore().activeChatChannelId).toBe('ch-2');
});

test('whoever waits to be read comes before a chat in which only blanks stand, and after a half-written text', async () => {
  mainStore().setChatInFront(false);
  await mainStore().activateChat('ch-1');
  receive('psst', 'pm-uid-uid-Kim');
  for (const [written, shown] of [
    ['half a sen', 'ch-1'],
    ['  ', 'pm-uid-uid-Kim'],
  ]) {
    keepDraft(draftPlace(mainStore(), 'ch-1'), written);
    await showWaitingChat();
    expect(mainStore().activeChatChannelId).toBe(shown);
  }
});

test('messages that arrive while the history is under way show once', async () => {
  const history = lateAnswer();
  backEnd.answer('chat:get-messages', history.ask);
  const opening = mainStore().activateChat('ch-1');
  receive('both', 'ch-1');
  receive('newest', 'ch-1');
  history.give([message('old', 'ch-1'), message('both', 'ch-1')]);
  await opening;
  expect(shownIds()).toEqual(['old', 'both', 'newest']);
});

test('what came before a chat is opened shows at once, however long its history takes', async () => {
  const history = lateAnswer();
  receive('first', 'ch-1');
  backEnd.answer('chat:get-messages', history.ask);
  const opening = mainStore().activateChat('ch-1');
  expect(shownIds()).toEqual(['first']);
  expect(mainStore().loadedChat).not.toBe('ch-1');
  history.give([message('old', 'ch-1'), message('first', 'ch-1')]);
  await opening;
  expect([...shownIds(), mainStore().loadedChat]).toEqual(['old', 'first', 'ch-1']);
});

test('a chat stays while its lost connection comes back, and goes with its channel', async () => {
  const sendTree = (tree: unknown) => backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree });
  await mainStore().activateChat('ch-1');
  backEnd.emit('connection:on-state-changed', { connectionId: 'a', state: 'reconnecting' });
  sendTree(serverTree());
  backEnd.emit('connection:on-state-changed', { connectionId: 'a', state: 'connected' });
  sendTree(homeTree());
  expect(mainStore().activeChatChannelId).toBe('ch-1');
  const place = draftPlace(mainStore(), 'ch-1');
  for (const [draft, shown] of [
    ['half a sen', 'ch-1'],
    ['', 'server-root'],
  ]) {
    dropDraft(place);
    if (draft) keepDraft(place, draft);
    sendTree(serverTree(channel(2, 'Vault', [], draft ? [] : ['full'])));
    expect(mainStore().activeChatChannelId).toBe(shown);
    if (draft) await mainStore().sendChat(draft);
  }
  expect(backEnd.sent('chat:send-message')).toEqual([]);
});

test('a late copy of an own message is no news, and its tab has the name of the partner', () => {
  receive('sent', 'pm-uid-uid-Kim', { own: true, author: 'Me' });
  expect(mainStore()).toMatchObject({ unreadChatTabs: [], chatTabLabels: { 'pm-uid-uid-Kim': 'Kim' } });
});

test('a private tab keeps its place when it moves to the unique id, and has the name that its partner has now', async () => {
  await mainStore().activateChat('pm-2', 'Kimmy');
  receive('other', 'ch-1');
  receive('hello', 'pm-2');
  expect(mainStore()).toMatchObject({
    chatTabs: ['server-root', 'ch-1', 'pm-uid-uid-Kim'],
    chatTabLabels: { 'pm-uid-uid-Kim': 'Kim', 'ch-1': 'Lobby' },
    unreadChatTabs: ['ch-1'],
  });
  expect(shownIds()).toEqual(['hello']);
  const renamed = JSON.parse(JSON.stringify(homeTree()).replaceAll('"nickname":"Kim"', '"nickname":"Benny"'));
  backEnd.emit('connection:on-tree-changed', renamed);
  expect(mainStore().chatTabLabels['pm-uid-uid-Kim']).toBe('Benny');
  await mainStore().closeAllChats();
  expect(mainStore()).toMatchObject({
    chatTabs: ['server-root'],
    activeChatChannelId: 'server-root',
    unreadChatTabs: [],
  });
  expect(backEnd.sent('connection:send-private-chat-status')).toMatchObject([
    { channelId: 'pm-uid-uid-Kim', status: 'closed' },
  ]);
});

test('a chat in which a script writes has the name of its owner, whom the answer reaches', () => {
  receive('done', 'pm-uid-uid-Kim', { author: 'backup', authorClid: 9 });
  expect(mainStore().chatTabLabels['pm-uid-uid-Kim']).toBe('Kim');
});

test('a chat counts as read only while the user sees it', async () => {
  await mainStore().activateChat('ch-1');
  mainStore().setChatInFront(false);
  receive('behind the info', 'ch-1');
  await mainStore().selectNode('u-2', 'user');
  expect(mainStore().unreadChatTabs).toEqual(['ch-1']);
  mainStore().setChatInFront(true);
  expect(mainStore().unreadChatTabs).toEqual([]);

  vi.mocked(document.hasFocus).mockReturnValue(false);
  receive('to a minimised window', 'ch-1');
  expect(mainStore().unreadChatTabs).toEqual(['ch-1']);
});

test('each connection has its own tabs, which gather news in the background', async () => {
  await mainStore().activateChat('ch-1');
  await mainStore().setActiveConnection('b');
  receive('psst', 'pm-2', { authorUid: 'uid-Kim' });
  expect(mainStore().chatTabs).toEqual(['server-root', 'ch-1']);
  receive('hey', 'pm-2', { authorUid: 'uid-Kim' });
  const told = mainStore().eventLog.filter(({ text }) => text.includes('Kim'));
  expect(told.map(({ text }) => text)).toEqual(['Kim schreibt dir auf a.']);
  expect(mainStore()).toMatchObject({ activeChatChannelId: 'server-root', chatMessages: [] });
  await mainStore().setActiveConnection('a');
  expect(mainStore()).toMatchObject({
    chatTabs: ['server-root', 'ch-1', 'pm-uid-uid-Kim'],
    activeChatChannelId: 'ch-1',
    unreadChatTabs: ['pm-uid-uid-Kim'],
  });
  backEnd.emit('connection:on-tree-changed', serverTree(channel(2, 'Vault')));
  expect(mainStore()).toMatchObject({
    chatTabs: ['server-root', 'pm-uid-uid-Kim'],
    activeChatChannelId: 'server-root',
  });
});

test('somebody who is ignored shows neither live nor from the history; the own name is highlighted in both', async () => {
  upsertContact('uid-Kim', { ignore: { ...getDefaults().ignore, serverChannelChat: true } });
  const calling = { author: 'Sam', text: 'ask me!' };
  backEnd.answer('chat:get-messages', [message('ignored', 'ch-1'), message('old', 'ch-1', calling)]);
  await mainStore().activateChat('ch-1');
  receive('ignored too', 'ch-1');
  receive('new', 'ch-1', calling);
  receive('plain', 'ch-1', { author: 'Sam', text: 'some meal' });
  expect(mainStore().chatMessages.map(({ id, highlighted }) => [id, highlighted])).toEqual([
    ['old', true],
    ['new', true],
    ['plain', undefined],
  ]);
});

test('a message that does not go out is told of by its receiver and its words, wherever the user looks by then', async () => {
  const sent = lateAnswer();
  backEnd.answer('chat:send-message', sent.ask);
  await mainStore().activateChat('pm-uid-uid-Kim', 'Kim');
  const sending = mainStore().sendChat('see you on Monday');
  expect(brokenOff('b')).toBe('');
  expect(brokenOff()).toMatch(/Kim.*: see you on Monday/);
  await mainStore().setActiveConnection('b');
  sent.give(Promise.reject(new Error('client is flooding')));
  await sending;
  const told = expect.stringMatching(/Kim – a .*see you on Monday.* — client is flooding/);
  expect(mainStore()).toMatchObject({ uiToast: told, eventLog: [{ text: told, level: 'error' }] });
  expect(brokenOff()).toBe('');
});

test('a page that was ended comes back with its chats, and so does a tab that was at another server, unless it was left', async () => {
  const label = { chatTabLabels: { 'pm-uid-Kim': 'Kim' } };
  backEnd.answer('connection:list', tabs('a', ['a'], 'connected', 7));
  await startStore();
  await mainStore().activateChat('pm-uid-Kim', 'Kim');
  await startStore();
  expect(mainStore()).toMatchObject({ activeChatChannelId: 'pm-uid-Kim', ...label });
  const { connections, activeConnectionId } = tabs('a', ['a']);
  const enter = (address: string, visit: number, state: ConnectionState = 'connected') =>
    backEnd.emit('connection:on-connections-changed', {
      connections: [{ ...connections[0], address, visit, state }],
      activeConnectionId,
    });
  await mainStore().activateChat('pm-7'); // whose number is another's on the next visit
  enter(connections[0].address, 1, 'connecting'); // by hand
  expect(mainStore()).toMatchObject({ activeChatChannelId: 'server-root', ...label });
  expect(mainStore().chatTabs).not.toContain('pm-7');
  await mainStore().activateChat('pm-7');
  enter('mistyped', 2, 'error');
  expect(mainStore()).toMatchObject({ activeChatChannelId: 'server-root', chatTabs: ['server-root'] });
  enter(connections[0].address, 3);
  expect(mainStore()).toMatchObject({ activeChatChannelId: 'server-root', ...label });
  expect(mainStore().chatTabs).toEqual(['server-root', 'ch-1', 'pm-uid-Kim']);
  for (const leave of [
    () => backEnd.emit('connection:on-connections-changed', { connections: [], activeConnectionId: null }),
    () => enter('another', 4),
  ]) {
    await mainStore().activateChat('pm-uid-Kim', 'Kim');
    leave();
    enter(connections[0].address, 5);
    expect(mainStore().chatTabs).toEqual(['server-root']);
  }
});

test('what others say while the page is away waits in tabs of their own, unread', async () => {
  const snapshot = tabs('a');
  snapshot.connections.forEach((tab, at) => (tab.visit = at));
  backEnd.answer('connection:list', snapshot);
  await startStore();
  receive('seen', 'pm-uid-Kim', { timestamp: 5 });
  mainStore().setChatInFront(true);
  await mainStore().activateChat('pm-uid-Kim');
  const missed = {
    messages: [
      message('here', 'pm-uid-Ada', { timestamp: 6, author: 'Ada' }),
      message('there', 'pm-uid-Bo', { timestamp: 8, connectionId: 'b' }),
    ],
    pokes: [{ invokerId: 2, invokerName: 'Kim', message: 'hey', serverName: 'Home', timestamp: 7 }],
  };
  backEnd.answer('chat:get-missed', () => {
    backEnd.emit('chat:on-message', missed.messages[0]);
    receive('meanwhile', 'pm-uid-Eve', { timestamp: 9, author: 'Eve' });
    return missed;
  });
  await startStore();
  expect(backEnd.sent('chat:get-missed').at(-1)).toEqual({ since: 5 });
  expect(mainStore()).toMatchObject({
    chatTabs: ['server-root', 'ch-1', 'pm-uid-Kim', 'pm-uid-Ada', 'pm-uid-Eve'],
    chatTabLabels: { 'pm-uid-Ada': 'Ada', 'pm-uid-Eve': 'Eve' },
    unreadChatTabs: ['pm-uid-Ada', 'pm-uid-Eve'],
    chatByConnection: { b: { unreadChatTabs: ['pm-uid-Bo'] } },
  });
  expect(backEnd.sent('app:open-poke-received-window')).toMatchObject([{ message: 'hey' }]);
  await startStore();
  expect(backEnd.sent('chat:get-missed').at(-1)).toEqual({ since: 9 });
});

test('from the tray a server is left at once, and the window comes only to ask', async () => {
  const leave = async () => {
    backEnd.emit('app:on-disconnect-wanted', { connectionId: 'a' });
    await settled();
    return [backEnd.sent('app:focus-main-window').length, backEnd.sent('connection:disconnect').length];
  };
  receive('psst', 'pm-uid-Kim');
  expect(await leave()).toEqual([1, 0]);
  await mainStore().activateChat('pm-uid-Kim');
  expect(await leave()).toEqual([1, 1]);
});

test('private words that nobody has read are named before their server is left, in every window', async () => {
  mainStore().setChatInFront(false);
  receive('psst', 'pm-uid-Kim');
  receive('hey', 'pm-uid-Ada', { author: 'Ada', connectionId: 'b' });
  receive('to all', 'ch-1');
  const lost = () => [brokenOff('a'), brokenOff('b'), brokenOff()].map((text) => text.split(': ')[1]);
  expect(lost()).toEqual(['Kim', 'Ada', 'Ada, Kim']);
  await settled();
  onTestFinished(() => void (location.hash = ''));
  location.hash = 'dialog/connect'; // which takes no messages
  expect(lost()).toEqual(['Kim', 'Ada', 'Ada, Kim']);
  // What was said on a server that has gone by itself is there again with it.
  backEnd.emit('connection:on-connections-changed', tabs('a', ['a', 'b'], 'error'));
  expect(lost()).toEqual([undefined, undefined, 'Ada, Kim']);
});

test('a thousand made-up names open no thousand chats, and whoever writes beyond them can be read all the same', async () => {
  receive('friend', 'pm-uid-Kim');
  for (let n = 0; n < 1000; n++) receive(`${n}`, `pm-uid-${n}`, { author: `Bot ${n}` });
  receive('again', 'pm-uid-Kim');
  expect(mainStore().chatTabs.length).toBeLessThan(60);
  expect(mainStore().otherMessages['pm-uid-Kim']).toHaveLength(2);
  receive('psst', 'pm-uid-Ada', { author: 'Ada' });
  expect(mainStore().eventLog[0].text).toBe('Ada schreibt dir auf a.');
  backEnd.answer('chat:get-messages', [message('psst', 'pm-uid-Ada')]);
  await mainStore().beginChat('pm-uid-Ada', 'Ada');
  expect(shownIds()).toEqual(['psst']);
});
