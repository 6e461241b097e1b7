import { expect, test } from 'vitest';
import { coerceNativeAudioBackendForPlatform, linuxStartupDeviceSelection } from '../contract/audio-devices';
import { treeForPinnedConnection } from '../contract/pinned';
import { splitAddress } from '../lib/address';
import { gainToSlider, percentLabel, sliderToGain } from './audio/client-audio';
import { formatTime } from './chat/time-stamps';

test.each([
  [59, 'vor 59 Sekunden'],
  [120, 'vor 2 Minuten'],
  [90 * 60, 'vor 1 Stunde'],
  [3 * 3600, 'gestern 21:01'],
  [2 * 86_400, '8.6. 00:01'],
  [365 * 86_400, '10.6.2025, 00:01'],
])('%i seconds before a minute past midnight was "%s"', (seconds, text) => {
  const now = new Date(2026, 5, 10, 0, 1).getTime();
  expect(formatTime(now - seconds * 1000, now)).toBe(text);
});

test('the volume slider counts ten decibels for a doubling', () => {
  expect([0, 100, 150, 200].map(sliderToGain)).toEqual([0.125, 1, 2, 4]);
  expect([0, 0.5, 2].map((gain) => gainToSlider(gain).toFixed(2))).toEqual(['0.00', '66.67', '150.00']);
  expect([0, 50, 100, 123].map(percentLabel)).toEqual(['-∞ dB', '-10,0 dB', '0,0 dB', '+3,0 dB']);
});

test.each([
  ['host', 'host', ''],
  ['host:9988', 'host', '9988'],
  ['[2001:db8::1]:9988', '[2001:db8::1]', '9988'],
  ['2001:db8::1', '[2001:db8::1]', ''],
])('the address %s', (address, host, port) => expect(splitAddress(address)).toEqual({ host, port }));

test('a pinned window takes only trees that name its connection', () => {
  const taken = (pinned: string) =>
    [[], { tree: [] }, { connectionId: 'a', tree: [] }, null].map((value) =>
      Boolean(treeForPinnedConnection(value, pinned)),
    );
  expect(['  ', 'a', 'b'].map(taken)).toEqual([
    [true, true, true, false],
    [false, false, true, false],
    [false, false, false, false],
  ]);
});

test("an earlier version's devices and back ends become the defaults", () => {
  const ids = ['hw0_ALSA', 'alsa-in:hw0_ALSA', ' communications '].map((id) => linuxStartupDeviceSelection({ id }).id);
  expect(ids).toEqual(['default', 'alsa-in:hw0_ALSA', 'default']);
  expect(['wasapi', 'alsa'].map((name) => coerceNativeAudioBackendForPlatform(name, 'linux'))).toEqual([
    'auto',
    'alsa',
  ]);
});
