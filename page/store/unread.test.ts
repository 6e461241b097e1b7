import { expect, test } from 'vitest';
import { mainStore } from '.';
import { backEnd } from '../testing/backEnd';
import { answerAsServer, startStore, tabs } from '../testing/server';

const unread = () => mainStore().unreadChatTabs;

test('the detached tree marks what was unread before it opened, and what is when its server comes to the front', async () => {
  location.hash = 'channel-tree';
  const tell = (connectionId: string, ...ids: string[]) =>
    localStorage.setItem('orvane.chat.unread', JSON.stringify({ connectionId, ids }));
  tell('a', 'ch-1');
  answerAsServer();
  await startStore();
  expect(unread()).toEqual(['ch-1']);
  tell('b', 'ch-2');
  backEnd.emit('connection:on-connections-changed', tabs('b', ['a', 'b']));
  expect(unread()).toEqual(['ch-2']);
});
