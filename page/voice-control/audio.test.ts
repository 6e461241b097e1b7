import { expect, onTestFinished, test, vi } from 'vitest';
import { t } from '../i18n';
import { openMicrophone, resolveDevice } from '../services/audio/devices';
import { audioKey, loadMergedAudioPreferences } from '../services/audio/preferences';
import { mainStore } from '../store';
import { backEnd } from '../testing/backEnd';
import { applyAudioProfile, audioProfiles } from './audio-profiles';
import { applyPersistedAudioSettings } from './start-audio';

const ENGINE = {
  inputDeviceId: 'ma-Headset',
  inputDeviceName: 'Headset',
  outputDeviceId: 'communications',
  outputDeviceName: 'Old',
  captureBackend: 'wasapi',
  microphoneVolume: 140,
  voiceActivation: true,
  pushToTalk: false,
  noiseSuppressionStrength: 30,
} as const;

test.each([
  [null, {}, { masterVolume: 70, pushToTalk: true, activationThreshold: 50, noiseSuppressionStrength: 0 }],
  [null, { rnnoise: 'true' }, { noiseSuppressionStrength: 70, rnnoise: true }],
  [null, { activationThreshold: '0.5', masterVolume: '50.5' }, { activationThreshold: 88, masterVolume: 51 }],
  [ENGINE, { microphoneVolume: 'loud' }, { microphoneVolume: 140, captureBackend: 'auto' }],
  [ENGINE, { pushToTalk: 'true', noiseSuppressionStrength: '90' }, { pushToTalk: true, noiseSuppressionStrength: 30 }],
  [
    ENGINE,
    { inputDeviceId: 'ma-Other' },
    { inputDeviceId: 'ma-Headset', outputDeviceId: 'default', outputDeviceName: '' },
  ],
])('the preferences of engine and page are merged: %#', async (engine, stored, merged) => {
  backEnd.answer('voice:get-persisted-audio-preferences', () => engine ?? Promise.reject(new Error('none')));
  for (const [name, value] of Object.entries(stored)) localStorage.setItem(audioKey(name), value);
  expect(await loadMergedAudioPreferences()).toMatchObject(merged);
});

test('a profile outlasts the next start, and leaves the chosen microphone alone', async () => {
  backEnd.answer('voice:get-persisted-audio-preferences', ENGINE);
  await applyPersistedAudioSettings();
  await applyAudioProfile(audioProfiles().find(({ id }) => id === 'ptt')!);
  // The space bar is the talk key, and writes while somebody writes.
  expect(mainStore().eventLog[0].text).toBe(t('settings.hotkeys.pttWriting', { key: t('keys.space') }));
  await applyPersistedAudioSettings();
  expect(backEnd.sent('voice:apply-startup-preferences')).toMatchObject([{ pushToTalk: false }, { pushToTalk: true }]);
  expect(backEnd.sent('voice:set-input-device')).toEqual([]);
});

test.each([
  ['communications', 'USB', 'default'],
  ['ma-USB Headset', 'Built-in', 'ma-USB Headset'],
  ['ma-gone', 'usb   HEADSET (2)', 'ma-USB Headset'],
  ['ma-pulse-out:USB Headset', '', 'ma-USB Headset'],
  ['ma-gone', '', 'ma-gone'],
])('the stored device %s named "%s" means %s', (id, name, meant) => {
  const devices = ['USB Headset', 'Built-in'].map((it) => ({ id: `ma-${it}`, name: it, isDefault: it === 'Built-in' }));
  expect(resolveDevice(devices, { id, name }).id).toBe(meant);
});

test('the chosen microphone is found, though the web view names none before one is open', async () => {
  const open: string[] = [];
  const mediaDevices = {
    enumerateDevices: async () => (open.length > 0 ? [{ kind: 'audioinput', deviceId: 'usb', label: 'Headset' }] : []),
    async getUserMedia({ audio }: { audio: { deviceId?: { exact: string } } }) {
      open.push(audio.deviceId?.exact ?? 'default');
      return { getTracks: () => [{ stop: () => open.shift() }] };
    },
  };
  vi.stubGlobal('navigator', { mediaDevices });
  onTestFinished(() => void vi.unstubAllGlobals());
  await openMicrophone({ id: 'ma-1', name: 'Headset' });
  expect(open).toEqual(['usb']);
});
