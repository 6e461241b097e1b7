import { act, fireEvent, screen, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { t } from '../../i18n';
import { bindingOf } from '../../services/keymap/hotkeys';
import { backEnd } from '../../testing/backEnd';
import { fillIn, press, showInEnglish } from '../../testing/views';
import SettingsWindow from './SettingsWindow';
import { ACTIVE_PAGE_KEY, pageFor, PAGES } from './pages';
import { rowLabelled } from './search';

const stored = (name: string) => localStorage.getItem(`orvane.settings.${name}`);

async function open(page: string) {
  history.replaceState(null, '', `#settings?page=${page}`);
  backEnd.answer('voice:get-devices', { inputs: [{ id: 'ma-USB', name: 'USB', inputDefault: true }], outputs: [] });
  backEnd.answer('voice:get-persisted-audio-preferences', {
    inputDeviceId: 'ma-USB',
    inputDeviceName: 'USB',
    voiceActivation: true,
    pushToTalk: false,
  });
  const shown = showInEnglish(<SettingsWindow />);
  await waitFor(() => expect(backEnd.sent('voice:configure-ptt')).not.toEqual([]));
  return shown;
}

test.each([
  ['#settings?page=+audio', 'keymap', 'microphone'],
  ['#settings?page=nothing', 'keymap', 'keymap'],
  ['#settings', 'nothing', 'application'],
  ['#settings?page=profiles', 'keymap', 'application'],
])('%s after %s opens %s', (hash, last, opened) => {
  localStorage.setItem(ACTIVE_PAGE_KEY, last);
  expect(pageFor(hash).id).toBe(opened);
});

/** With push-to-talk, and once somebody has logged in. */
const SHOWN_LATER: Record<string, string[] | undefined> = {
  microphone: ['settings.audio.hotkey', 'settings.audio.pttReleaseDelay'],
  forum: ['settings.forum.badges', 'settings.forum.redeemCode', 'settings.forum.serverNicknames'],
};

test.each(PAGES)('all that the search knows of the page $id is on it', async ({ id, entries }) => {
  const { container } = await open(id);
  const missing = entries.filter(({ label }) => !rowLabelled(container, t(label))).map(({ label }) => label);
  expect(missing).toEqual(SHOWN_LATER[id] ?? []);
  expect(container.textContent).not.toMatch(/settings\.\w+\./);
});

test('a search hit leads to its row and takes the keyboard there', async () => {
  await open('keymap');
  await fillIn('Search settings…', ' ECHO');
  await press(/^Echo/);
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('switch', { name: 'Echo cancellation' })));
  expect(stored('activePage')).toBe('microphone');
});

test('a hotkey takes a key, a combination, a lone modifier or a mouse button, and nothing else hears of it', async () => {
  await open('keymap');
  const heard: string[] = [];
  document.addEventListener('keydown', ({ key }) => heard.push(key));
  const control = { key: 'Control', code: 'ControlLeft', ctrlKey: true };
  const down = (key: object) => () => fireEvent.keyDown(document.body, { code: '', ...key });
  const cases: [(() => unknown)[], string][] = [
    [[down({ key: 'Dead' }), down({ key: 'F5' })], 'f5'],
    [[down({ key: 'Escape' })], 'f5'],
    [[down(control), down({ key: 't', ctrlKey: true })], 'ctrl+t'],
    [[down(control), () => fireEvent.keyUp(document.body, control)], 'ctrlleft'],
    [[() => fireEvent.mouseDown(document.body, { button: 3 })], 'mouse4'],
    [[down({ key: 'Delete' })], ''],
  ];
  for (const [steps, binding] of cases) {
    await press(/Talk while held/);
    steps.forEach((step) => step());
    expect(bindingOf('ptt')).toBe(binding);
  }
  expect(heard).toEqual([]);
  await press(/^Talk while held/);
  fireEvent.keyDown(document.body, { key: 'm', code: '' });
  await screen.findByText('also: Talk while held', { exact: false });
  await press(/^Talk while held/);
  fireEvent.keyDown(document.body, { key: 'Delete', code: '' });
  await waitFor(() => expect(backEnd.sent('voice:configure-ptt').at(-1)).toEqual({ enabled: false, binding: '' }));
});

test('the level test follows the engine, and leaving the page closes the microphone', async () => {
  localStorage.setItem('orvane.settings.audio.micTestMonitor', 'false');
  await open('microphone');
  await screen.findByRole('option', { name: 'USB' });
  await fillIn('Threshold', '-20');
  await press('Start test');
  act(() => backEnd.emit('voice:on-mic-level', { level: 60 }));
  await screen.findByText('Transmission active');
  await screen.findByText('Level below threshold');
  expect(stored('audio.activationThreshold')).toBe('30');

  await press('Hotkeys');
  const testCalls = backEnd.calls.filter(({ channel }) => channel.endsWith('mic-level-test'));
  expect(testCalls.slice(-2)).toEqual([
    {
      channel: 'voice:start-mic-level-test',
      payload: { inputDeviceId: 'ma-USB', inputDeviceName: 'USB', isHeard: false },
    },
    { channel: 'voice:stop-mic-level-test', payload: null },
  ]);
});

test.each(['microphone', 'speaker'])("the %s's page tells only its own fault", async (page) => {
  backEnd.answer('voice:get-device-faults', { input: 'No microphone', output: 'No speaker' });
  await open(page);
  await screen.findByText(`No ${page}`);
  expect(screen.queryAllByText(/^No (microphone|speaker)$/)).toHaveLength(1);
});

test('the system default is sent and applied without a name', async () => {
  localStorage.setItem('orvane.settings.audio.captureBackend', 'pipewire');
  await open('microphone');
  await screen.findByRole('option', { name: 'System default (USB)' });
  await fillIn('Capture device', 'default');
  backEnd.answer('voice:apply-audio-settings', { restarted: true });
  await press('Apply');
  await screen.findByText('Audio restarted.');
  expect(stored('audio.inputDeviceName')).toBeNull();
  expect(backEnd.sent('voice:set-input-device')).toEqual([{ id: 'default', name: '' }]);
  expect(backEnd.sent('voice:apply-audio-settings')).toMatchObject([
    { inputDeviceId: 'default', inputDeviceName: '', captureBackend: 'auto' },
  ]);
});

test('an unplugged device stays the choice, also when something else is applied', async () => {
  await open('microphone');
  backEnd.answer('voice:get-devices', {
    inputs: [{ id: 'ma-mic', name: 'Built-in', inputDefault: true }],
    outputs: [],
  });
  await press(/^Refresh/);
  await screen.findByRole('option', { name: 'USB (not connected)', selected: true });
  backEnd.answer('voice:apply-audio-settings', { restarted: true });
  await press('Apply');
  expect(backEnd.sent('voice:apply-audio-settings')).toMatchObject([
    { inputDeviceId: 'ma-USB', inputDeviceName: 'USB' },
  ]);
  backEnd.answer('voice:get-devices', { inputs: [{ id: 'ma-USB', name: 'USB' }], outputs: [] });
  act(() => backEnd.emit('voice:on-devices-changed', undefined));
  await screen.findByRole('option', { name: 'USB', selected: true });
});

test('typed numbers are stored within their bounds', async () => {
  await open('whisper');
  for (const [typed, kept] of [
    ['500', '120'],
    ['', '120'],
    ['0.4', '1'],
  ]) {
    await fillIn('Keep entries in the history for (min)', typed);
    expect(stored('whisper.historyTtlMinutes')).toBe(kept);
  }
});

test('what the back end does not offer is off, and says why', async () => {
  backEnd.answer('updater:get-channel', { channel: 'release', releaseChannelEnabled: false });
  backEnd.answer('app:get-autostart', { supported: false, enabled: false, startHidden: false });
  backEnd.answer('activity:get-current', { kind: 'game', name: '  ' });
  await open('application');
  expect(await screen.findByRole<HTMLOptionElement>('option', { name: /^Release \(not yet/ })).toMatchObject({
    disabled: true,
    selected: false,
  });
  await screen.findByText('Not available in this build (installed client only).');
  await screen.findByText('Nothing detected');
});

test('what the back end could not store jumps back', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  backEnd.answer('connection:get-quit-message', { message: 'Bye' });
  backEnd.answer('connection:set-quit-message', () => Promise.reject(new Error('disk full')));
  await open('messages');
  await screen.findByDisplayValue('Bye');
  await fillIn('Disconnect message', 'Bye, all');
  await screen.findByDisplayValue('Bye');
});

test('messages are cut where the server would cut them, and presets differ in more than letter case', async () => {
  await open('messages');
  await fillIn('Disconnect message', 'x'.repeat(300));
  expect(backEnd.sent('connection:set-quit-message')).toEqual([{ message: 'x'.repeat(255) }]);
  for (const message of ['Lunch', 'LUNCH', 'Back soon']) {
    await fillIn('Message', message);
    await press('Add');
  }
  expect(screen.getAllByRole('option').map((row) => row.textContent)).toEqual(['LunchAway', 'Back soonAway']);
});
