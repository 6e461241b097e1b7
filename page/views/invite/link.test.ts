import { expect, test } from 'vitest';
import { channel, client, serverTree } from '../../testing/server';
import { channelFor, channelPath, invitationLink } from './link';

const lobby = { id: 'ch-12', path: '/Lobby' };

test.each([
  [{ address: 'example.org' }, 'orv2server://example.org'],
  [{ address: 'example.org:9988', channel: lobby }, 'orv2server://example.org?port=9988&cid=12'],
  [{ address: 'example.org:9987', token: ' a b ', password: ' ' }, 'orv2server://example.org?token=a%20b'],
  [{ address: '[2001:db8::1]:9988' }, 'orv2server://[2001:db8::1]?port=9988'],
  [{ address: '2001:db8::1' }, 'orv2server://[2001:db8::1]'],
  [{ address: ' ' }, ''],
])('%j leads to %s', (invitation, link) => expect(invitationLink('orv2server', invitation)).toBe(link));

test('a web link holds the whole address, and HTML is escaped', () => {
  const invitation = { address: 'a:1', token: 'x', channel: lobby };
  expect(invitationLink('http', invitation)).toMatch(/s\/a%3A1\/\?port=1&token=x&cid=12$/);
  expect(invitationLink('html', invitation)).toContain('href="orv2server://a?port=1&amp;token=x&amp;cid=12"');
});

test('a client stands for the channel that it is in', () => {
  const tree = serverTree(channel(1, 'Lobby', [channel(2, 'Corner', [client(5, 'Kim')])]));
  expect(channelFor(tree, 'u-5')?.id).toBe('ch-2');
  expect(channelFor(tree, 'server-root')).toBeUndefined();
  expect(channelPath(tree, 'ch-2')).toBe('/Lobby/Corner');
});
