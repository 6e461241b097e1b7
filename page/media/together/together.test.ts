import { expect, test } from 'vitest';
import { mainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { settled, startConnected } from '../../testing/server';
import { videoIdOf } from './links';
import { afterPause, afterReport, isJoinable, type Room } from './rooms';
import { hostVideo, report, runSession, useSession } from './session';

test.each([
  ['https://youtu.be/abcdefghi-_?t=3', 'abcdefghi-_'],
  ['https://www.youtube.com/watch?x=1&v=abcdefghi-_', 'abcdefghi-_'],
  ['https://m.youtube.com/shorts/abcdefghi-_', 'abcdefghi-_'],
  ['https://youtube.com.evil.example/watch?v=abcdefghi-_', undefined],
  ['javascript://youtube.com/watch?v=abcdefghi-_', undefined],
  ['abcdefghi-_', undefined],
])('%s is the video %s', (text, id) => expect(videoIdOf(text)).toBe(id));

test('rooms are known from what people report, and forgotten when they stop', () => {
  const report = (
    clientId: number,
    followingId: number,
    timestamp: number,
    type: 'update-status' | 'player-closed',
  ) => ({
    clientId,
    clientUniqueId: `u${clientId}`,
    clientName: `n${clientId}`,
    timestamp,
    message: { type, payload: { followingId, followingUniqueId: `u${followingId}`, videoUrl: 'v' } },
  });
  const names = (rooms: Room[]) => rooms.map(({ name, followers }) => `${name}(${followers.map((f) => f.name)})`);
  let rooms = afterReport([], report(1, 0, 0, 'update-status'));
  rooms = afterReport(rooms, report(2, 1, 1000, 'update-status'));
  expect(names(rooms)).toEqual(['n1(n2)']);
  rooms = afterReport(rooms, report(1, 0, 9000, 'update-status'));
  expect(names(afterPause(rooms, 11_500))).toEqual(['n1()']);
  expect(names(afterReport(rooms, report(2, 0, 9500, 'update-status')))).toEqual(['n1()', 'n2()']);
  expect(names(afterReport(rooms, report(1, 0, 9500, 'player-closed')))).toEqual([]);
  expect(rooms.filter(isJoinable)).toEqual([]); // "v" is no video
  for (const host of [7, 8, 9]) rooms = afterReport(rooms, report(2, host, 9500, 'update-status'));
  expect(names(rooms)).toEqual(['n1()', '(n2)']); // whoever names many hosts follows one
});

test('a failed report is forgotten with the next one, and so is a goodbye that comes too late', async () => {
  await startConnected();
  backEnd.answer('media:watch-together-send', () => Promise.reject(new Error('flooding')));
  const end = runSession();
  hostVideo('abcdefghi-_');
  await settled();
  expect(useSession.getState().error).toBe('flooding');
  backEnd.answer('media:watch-together-send', null);
  report();
  await settled();
  expect(useSession.getState().error).toBe('');
  backEnd.answer('media:watch-together-send', () => Promise.reject(new Error('not connected')));
  end();
  await settled();
  expect(useSession.getState().error).toBe('');
});

test('a session ends with its tab, and only its own server is told', async () => {
  await startConnected();
  const end = runSession();
  hostVideo('abcdefghi-_');
  await mainStore().setActiveConnection('b');
  end();
  expect(backEnd.sent('media:watch-together-send')).toMatchObject([
    { type: 'update-status', connectionId: 'a' },
    { type: 'player-closed', connectionId: 'a' },
  ]);
});
