import { render } from '@testing-library/react';
import { existsSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';
import { backEnd } from '../testing/backEnd';
import { settled, startConnected, tabs } from '../testing/server';
import { playSound, setSelectedSoundPackId, SOUND_VOLUME_KEY, SoundPack, SOUNDPACKS } from './sounds';

const played = () => backEnd.sent('voice:play-local-sound').map((sound: any) => `${sound.packId}/${sound.file}`);

beforeEach(startConnected);

test('every file that a built-in pack names is there', () => {
  const paths = SOUNDPACKS.flatMap(({ id, files }) =>
    Object.values(files).map((file) => `resources/soundpacks/${id}/${file}`),
  );
  expect(paths.filter((path) => !existsSync(path))).toEqual([]);
});

test.each([
  ['speech_male', 'message.received', ['speech/message.received.wav']],
  ['speech_male', 'file.download.finished', []],
  ['speech_female', 'file.download.finished', ['speech_female/chat_message_inbound.wav']],
  ['imported-gone', 'user.joined', ['speech/user.joined.wav']],
])('with %s, %s plays %j', async (pack, key, files) => {
  await setSelectedSoundPackId(pack);
  await playSound(key);
  expect(played()).toEqual(files);
});

test('deafened only the test is heard, and nothing at volume 0', async () => {
  backEnd.emit('voice:on-state-changed', { deafened: true });
  await playSound('user.joined');
  await playSound('sound.test');
  localStorage.setItem(SOUND_VOLUME_KEY, '0');
  await playSound('sound.test');
  expect(backEnd.sent('voice:play-local-sound')).toEqual([{ packId: 'speech', file: 'sound.test.wav', volume: 0.21 }]);
});

test('sounds that were put into the folder of a pack are heard without a new start', async () => {
  const own = { id: 'imported-own', name: 'Own', files: {} as Record<string, string> };
  backEnd.answer('soundpack:list-imported', () => [{ ...own, files: { ...own.files } }]);
  render(<SoundPack />);
  await setSelectedSoundPackId(own.id);
  own.files['user.left'] = 'bye.wav';
  await playSound('user.left');
  expect(played()).toEqual(['imported-own/bye.wav']);
});

test('when the folder of the chosen pack is gone, the default pack is heard', async () => {
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 60_000); // the last look at the folders is long ago
  backEnd.answer('soundpack:list-imported', [{ id: 'imported-own', name: 'Own', files: { 'user.left': 'bye.wav' } }]);
  render(<SoundPack />);
  await setSelectedSoundPackId('imported-own');
  await playSound('user.left');
  backEnd.answer('soundpack:list-imported', []);
  backEnd.answer('voice:play-local-sound', ({ packId }: any) => {
    if (packId === 'imported-own') throw new Error('Sound file not found');
  });
  await playSound('user.left');
  expect(played()).toEqual(['imported-own/bye.wav', 'imported-own/bye.wav', 'speech/user.left.wav']);
});

test('where the user looks and where they are heard it sounds; another server and a switch of tabs do not', async () => {
  render(<SoundPack />);
  for (const [hearing, key] of [
    ['a', 'user.left'],
    ['b', 'user.moved.self'],
  ]) {
    const { connections } = tabs(hearing);
    backEnd.emit('connection:on-connections-changed', { activeConnectionId: 'a', connections });
    backEnd.emit('connection:on-sound-event', { connectionId: 'b', key });
  }
  backEnd.emit('connection:on-sound-event', { connectionId: 'a', key: 'user.joined' });
  backEnd.emit('connection:on-state-changed', 'connecting');
  backEnd.emit('connection:on-state-changed', 'error');
  backEnd.emit('connection:on-connections-changed', tabs('b'));
  await settled();
  expect(played()).toEqual(['speech/user.moved.self.wav', 'speech/user.joined.wav', 'speech/connection.refused.wav']);
});

test.each([
  ['imported-x', { id: 'speech', persisted: false }, 'imported-x', ['imported-x']],
  ['speech_male', { id: 'speech_female', persisted: true, updatedAt: 200 }, 'speech_female', []],
  ['speech_male', { id: 'speech_female', persisted: true, updatedAt: 50 }, 'speech_male', ['speech_male']],
])('at the start %s, chosen at 100, against %j gives %s', async (stored, kept, chosen, told) => {
  localStorage.setItem('orvane.settings.audio.soundpack', stored);
  localStorage.setItem('orvane.settings.audio.soundpackSync', '100');
  backEnd.answer('soundpack:get-active', kept);
  vi.resetModules();
  const packs = await import('../services/sounds/packs');
  await packs.hydrateActiveSoundPack();
  expect([packs.getSelectedSoundPackId(), backEnd.sent('soundpack:set-active')]).toEqual([chosen, told]);
});
