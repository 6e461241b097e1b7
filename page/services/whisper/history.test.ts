import { beforeEach, expect, test } from 'vitest';
import { client, homeTree } from '../../testing/server';
import { upsertContact } from '../contacts/contacts';
import {
  findWhisperer,
  historyLifetime,
  incomingWhispers,
  mayRecordWhisper,
  recordWhisper,
  whisperHistory,
} from './history';

const RIGHTS = 'orvane.settings.whisper.incomingRights';
const TTL = 'orvane.settings.whisper.historyTtlMinutes';
const tree = homeTree(client(3, 'Friend'), client(4, 'Foe'));

beforeEach(() => {
  upsertContact('uid-Friend', { whisper: 'allow' });
  upsertContact('uid-Foe', { status: 'blocked' });
});

test.each([
  ['contacts-allow', ['u-2', 'u-3']],
  ['contacts-deny', ['u-3']],
  ['deny-all', []],
])('with "%s" whispers of %j are remembered', (rights, remembered) => {
  localStorage.setItem(RIGHTS, rights);
  expect(['u-2', 'u-3', 'u-4'].filter((id) => mayRecordWhisper(id, tree))).toEqual(remembered);
});

test.each([
  ['contacts-allow', true, ['uid-Foe']],
  ['contacts-deny', false, ['uid-Friend']],
  ['deny-all', false, []],
])('with "%s" the engine plays whispers of others: %j, and does the opposite for %j', (rights, heard, exceptions) => {
  localStorage.setItem(RIGHTS, rights);
  expect(incomingWhispers()).toEqual({ heard, exceptions });
});

test.each([
  ['500', 120],
  ['0', 1],
  ['abc', 5],
])('a stored lifetime of "%s" is %i minutes', (stored, minutes) => {
  localStorage.setItem(TTL, stored);
  expect(historyLifetime()).toBe(minutes);
});

test('the newest forty are kept, for their time', () => {
  for (let id = 0; id < 41; id++) recordWhisper({ clientId: `u-${id}`, nickname: `${id}` }, 1000 + id);
  recordWhisper({ clientId: 'u-40', nickname: 'again' }, 2000);
  const kept = whisperHistory(2000);
  expect([kept.length, kept[0].nickname, kept.at(-1)!.clientId]).toEqual([40, 'again', 'u-1']);
  expect(whisperHistory(2000 + 5 * 60_000)).toHaveLength(1);
});

test.each([
  ['uid-Friend', 'u-3'],
  ['uid-Gone', undefined],
  [undefined, undefined],
])('whoever has the number of "%s" by now is not taken for him', (uniqueId, found) =>
  expect(findWhisperer({ clientId: 'u-4', uniqueId, nickname: '', lastAt: 0 }, tree)?.id).toBe(found),
);
