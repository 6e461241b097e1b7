import { expect, onTestFinished, test } from 'vitest';
import { coerceNativeAudioBackendForPlatform, linuxStartupDeviceSelection } from '../contract/audio-devices';
import { treeForPinnedConnection } from '../contract/pinned';
import { setLocale } from '../i18n';
import { type Language, LANGUAGES } from '../i18n/languages';
import { loadLanguage, textsOf, translate } from '../i18n/translate';
import { splitAddress } from '../lib/address';
import { gainToSlider, percentLabel, sliderToGain } from './audio/client-audio';
import { formatTime } from './chat/time-stamps';
import { classifyEventLogText } from './events/notifications';

test.each([
  ['Kim hat dich angestupst', 'poke'],
  ['Kim joined the channel', 'view-enter-channel'],
  ['[URL=client://2/a~Pokerface]Pokerface[/URL] appeared in Lobby', 'view-enter'],
  ['Kim hat sich mit Lobby verbunden', 'view-enter'],
  ['Kim erschien nach Lobby, verschoben von Sam', 'moved-kicked'],
  ['Channel Lobby ist erschienen.', undefined],
  ['Verbunden als Kim', 'connected'],
  ['Connection lost (timeout)', 'disconnect'],
])('the log line "%s" is of the kind %s', (text, kind) => expect(classifyEventLogText(text)).toBe(kind));

test('a log line is of the same kind in every language', async () => {
  onTestFinished(() => setLocale('de'));
  const kim = '[URL=client://2/a~Kim]Kim[/URL]';
  const line = (language: Language, key: string) =>
    translate(language, key, { name: kim, invoker: kim, from: 'Poker', to: 'Lobby', msgSuffix: ' (moved)' });
  const kinds = async (language: Language) => {
    await loadLanguage(language);
    setLocale(language);
    return Object.keys(textsOf('en', 'log')).map((key) => `${key}: ${classifyEventLogText(line(language, key))}`);
  };
  const inEnglish = await kinds('en');
  expect(inEnglish).toContain('log.clientMovedBy: moved-kicked');
  expect(inEnglish).toContain('log.clientDisappeared: undefined');
  for (const { code } of LANGUAGES) expect(await kinds(code), code).toEqual(inEnglish);
});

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
  expect([0, 50, 100, 123].map(percentLabel)).toEqual(['-∞ dB', '-10.0 dB', '0.0 dB', '+3.0 dB']);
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
