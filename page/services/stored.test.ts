import { expect, onTestFinished, test, vi } from 'vitest';
import { TREE_CACHE_KEY, writeSetting } from '../lib/settings';
import { t } from '../i18n';
import { backEnd } from '../testing/backEnd';
import { client } from '../testing/server';
import { watchStorage } from '../window/storage-trouble';
import { addPreset, editPreset, readPresets } from './chat/message-presets';
import {
  contactBook,
  findContact,
  getDefaults,
  importContacts,
  setContactStatus,
  upsertContact,
} from './contacts/contacts';
import { contactTreeLabel } from './contacts/rules';
import { loadWhisperLists, migrateWhisperLists, whisperListTargets } from './whisper/lists';

const store = (key: string, value: unknown) => localStorage.setItem(key, JSON.stringify(value));

test('stored contacts are read leniently, and the later of two holds', () => {
  store('orvane.contacts.v1', [
    null,
    { uniqueId: 'abc/def=', nickname: 'Old' },
    { uniqueId: 'abc\\/def=', nickname: 'New', status: '?' },
  ]);
  expect([...contactBook().values()]).toMatchObject([
    { uniqueId: 'abc/def=', nickname: 'New', status: 'acquaintance' },
  ]);
  expect(importContacts([{ uniqueId: 'abc/def=' }, { uniqueId: 'x' }])).toEqual({ imported: 1, skipped: 1 });
});

test('blocking sets three switches and unblocking clears all', () => {
  const on = () => Object.entries(findContact('k')!.ignore).flatMap(([name, value]) => (value ? name : []));
  setContactStatus('k', 'blocked', 'Kim');
  expect([on(), findContact('k')!.whisper]).toEqual([['mute', 'privateChat', 'poke'], 'deny']);
  setContactStatus('k', 'friend');
  expect([on(), findContact('k')!.whisper, findContact('k')!.nickname]).toEqual([[], 'allow', 'Kim']);
});

test("a contact's name takes the nickname's place between group tags and away message", () => {
  const node = { ...client(2, 'Kim'), name: '[Op] Kim (Kim eats)', meta: { nickname: 'Kim', awayMessage: 'Kim eats' } };
  expect(contactTreeLabel(node, upsertContact('k', { customName: 'Boss' }))).toBe('[Op] [Boss] Kim (Kim eats)');
  expect(contactTreeLabel({ ...node, name: '\u200b\u3164' })).toBe(t('common.unknown'));
  const ignore = { ...getDefaults().ignore, awayMessage: true };
  expect(contactTreeLabel(node, upsertContact('k', { displayMode: 'custom-only', ignore }))).toBe('[Op] Boss');
});

test('when the storage is full, the tree cache makes room', () => {
  store(TREE_CACHE_KEY, {});
  const setItem = Storage.prototype.setItem;
  const spy = vi.spyOn(Storage.prototype, 'setItem').mockImplementation((key, value) => {
    if (localStorage.getItem(TREE_CACHE_KEY)) throw new DOMException('full', 'QuotaExceededError');
    setItem.call(localStorage, key, value);
  });
  onTestFinished(() => spy.mockRestore());
  upsertContact('k', { nickname: 'Kim' });
  expect(findContact('k')?.nickname).toBe('Kim');
});

test('a setting that finds no room is reported, the tree cache is not', () => {
  vi.useFakeTimers();
  const spy = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  onTestFinished(() => void (spy.mockRestore(), vi.useRealTimers()));
  watchStorage();
  writeSetting(TREE_CACHE_KEY, '{}');
  upsertContact('k', { nickname: 'Kim' });
  expect(backEnd.windowOperations).toEqual(['storage refused']);
});

test('a whisper list has its targets only on the server of each', () => {
  const serverKey = 'uid:home';
  const targets = [
    { id: 'u-2', uid: 'uid-Kim', serverKey },
    { id: 'u-3', uid: 'uid-Sam' },
    { channelId: 2, serverKey },
    { channelId: 1, serverKey: 'uid:elsewhere' },
  ];
  store('orvane.whisperLists', [{ id: 'w', targets }]);
  expect([migrateWhisperLists(), migrateWhisperLists()]).toEqual([true, false]);
  const [list] = loadWhisperLists();
  expect(list.targets[1].needsReadd).toBe(true);
  expect(whisperListTargets(list, serverKey)).toEqual({ uids: ['uid-Kim'], channelIds: [2] });
});

test('presets take over the older away list, keep it up to date, and refuse doubles', () => {
  store('orvane.client.awayPresets', [{ message: ' Lunch ' }, 7, { message: '' }]);
  const [lunch] = readPresets('away');
  addPreset('away', 'LUNCH');
  addPreset('away', 'x'.repeat(300));
  editPreset('away', lunch.id, 'Dinner');
  const expected = [{ id: lunch.id, message: 'Dinner' }, { message: 'x'.repeat(255) }];
  expect(JSON.parse(localStorage['orvane.client.messagePresets']).away).toMatchObject(expected);
  expect(JSON.parse(localStorage['orvane.client.awayPresets'])).toMatchObject(expected);
});
