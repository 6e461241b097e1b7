import { beforeEach, expect, test } from 'vitest';
import { upsertContact } from '../contacts/contacts';
import { historyLifetime, incomingWhispers, mayRecordWhisper, recordWhisper, whisperHistory } from './history';

const RIGHTS = 'orvane.settings.whisper.incomingRights';
const AT = { connectionId: 'a', visit: 1 };
const TTL = 'orvane.settings.whisper.historyTtlMinutes';

beforeEach(() => {
  upsertContact('uid-Friend', { whisper: 'allow' });
  upsertContact('uid-Foe', { status: 'blocked' });
});

test.each([
  ['contacts-allow', ['uid-Ann', 'uid-Friend']],
  ['contacts-deny', ['uid-Friend']],
  ['deny-all', []],
])('with "%s" whispers of %j are remembered', (rights, remembered) => {
  localStorage.setItem(RIGHTS, rights);
  expect(['uid-Ann', 'uid-Friend', 'uid-Foe'].filter(mayRecordWhisper)).toEqual(remembered);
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
  for (let id = 0; id < 41; id++) recordWhisper({ ...AT, clientId: id, nickname: `${id}` }, 1000 + id);
  recordWhisper({ ...AT, clientId: 40, nickname: 'again' }, 2000);
  const kept = whisperHistory(2000);
  expect([kept.length, kept[0].nickname, kept.at(-1)!.clientId]).toEqual([40, 'again', 1]);
  expect(whisperHistory(2000 + 5 * 60_000)).toHaveLength(1);
});
