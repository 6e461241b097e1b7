import { act, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { I18nProvider, t } from '../../i18n';
import { runViewEntry } from '../../services/appearance/view-preferences';
import { useMainStore } from '../../store';
import { draftPlace } from '../../store/drafts';
import { backEnd } from '../../testing/backEnd';
import { ConfirmHost } from '../../ui/confirm';
import { keepDraft } from '../../window/drafts';
import { seasonsOn } from '../seasons/seasons';
import { StatusBar } from '../status-bar/StatusBar';
import { Toolbar } from '../toolbar/Toolbar';
import { ConnectionTabs } from './ConnectionTabs';
import MainWindow from './MainWindow';

const CONNECTED = {
  connectionState: 'connected',
  activeConnectionId: 'c1',
  connections: [{ id: 'c1', label: 'One', address: 'one', state: 'connected', microphone: 'on' }],
  tree: [{ id: 'u-5', type: 'user', name: 'Me', parentId: 'ch-1', flags: ['self'] }],
} satisfies Partial<ReturnType<typeof useMainStore.getState>>;

async function showMainWindow() {
  useMainStore.setState(useMainStore.getInitialState());
  localStorage.setItem('orvane.seasonal.override', 'none');
  render(<MainWindow />, { wrapper: I18nProvider });
  await waitFor(() => expect(backEnd.sent('app:consume-startup-auto-connect')).toHaveLength(1));
}

test('it starts although the audio settings fail, clamps a stored split and reports its layout', async () => {
  backEnd.answer('voice:apply-startup-preferences', () => Promise.reject(new Error('no sound')));
  localStorage.setItem('yorn.layout.serverLogSplit', '99');
  await showMainWindow();
  act(() => screen.getByLabelText(t('layout.logSplit')).focus());
  await userEvent.keyboard('{ArrowUp}');
  expect(localStorage.getItem('yorn.layout.serverLogSplit')).toBe('92');

  act(() => runViewEntry('view.toggle.infoPanel'));
  act(() => backEnd.emit('app:on-channel-tree-popout-changed', { open: true }));
  expect(backEnd.sent('app:set-main-window-layout-mode')).toMatchObject([
    { mode: 'normal' },
    { mode: 'tree-only', treeColumnWidth: 480 },
    { mode: 'normal' },
  ]);
  act(() => runViewEntry('view.toggle.toolbar'));
  expect(backEnd.sent('app:patch-view-preferences').at(-1)).toMatchObject({
    showToolbar: false,
    channelTreePoppedOut: true,
  });
});

test('of the question about quitting, Escape stays and Enter quits', async () => {
  await showMainWindow();
  for (const key of ['{Escape}', '{Enter}']) {
    act(() => backEnd.emit('app:on-quit-confirm'));
    await userEvent.keyboard(key);
  }
  expect(backEnd.sent('app:confirm-quit')).toEqual([false, true].map((quit) => ({ quit, tray: false })));
});

test('whoever quits or leaves a server is told which files would be cut off, and a restart for an update asks only then', async () => {
  await showMainWindow();
  act(() => backEnd.emit('app:on-quit-confirm', { restart: true }));
  await waitFor(() => expect(backEnd.sent('app:confirm-quit').at(-1)).toEqual({ quit: true, tray: false }));
  const file = { direction: 'upload', path: '/', bytesTransferred: 1, totalBytes: 2, percent: 50 } as const;
  const tell = (id: number, name: string, status: 'running' | 'finished') =>
    backEnd.emit('connection:on-file-transfer-progress', { ...file, id, name, status, connectionId: 'c1' });
  tell(1, 'done.mkv', 'running');
  tell(2, 'film.mkv', 'running');
  tell(1, 'done.mkv', 'finished');
  act(() => backEnd.emit('app:on-quit-confirm', { restart: true }));
  const lost = `${t('desktop.closeConfirmTransfers')} film.mkv`;
  within(screen.getByRole('alertdialog')).getByText(lost);
  await userEvent.keyboard('{Escape}');

  render(<ConfirmHost />, { wrapper: I18nProvider });
  const { disconnect } = useMainStore.getState();
  await act(() => disconnect('c2'));
  act(() => void disconnect('c1'));
  await screen.findByText(lost);
  await userEvent.keyboard('{Escape}');
  tell(2, 'film.mkv', 'finished');
  expect(backEnd.sent('connection:disconnect')).toEqual([{ connectionId: 'c2' }]);
});

test('"Chat" leads to who waits there, unless a text is half-written, and says to whom one writes', async () => {
  await showMainWindow();
  const kim = { id: 'u-7', type: 'user', name: 'Kim', parentId: 'ch-1', meta: { clid: 7, uid: 'Kim' } } as const;
  const chatTabLabels = { 'ch-1': 'Lobby', 'pm-uid-Ada': 'Ada', 'pm-uid-Kim': 'Kim' };
  const chats = { chatTabs: ['server-root', ...Object.keys(chatTabLabels)], chatTabLabels };
  const toLobby = t('chat.toChannel', { name: 'Lobby' });
  for (const [unreadChatTabs, selectedNodeId, receiver, draft, front = 'server-root'] of [
    [[], 'u-7', t('chat.toServer')],
    [['ch-1'], null, toLobby],
    [['ch-1', 'pm-uid-Ada', 'pm-uid-Kim'], null, t('chat.toPerson', { name: 'Ada' })],
    [['ch-1', 'pm-uid-Ada', 'pm-uid-Kim'], 'u-7', t('chat.toPerson', { name: 'Kim' })],
    [['ch-1', 'pm-uid-Kim'], 'u-7', t('chat.toServer'), 'half a sen'],
    [['ch-1'], null, t('chat.toPerson', { name: 'Ada' }), '', 'pm-uid-Ada'],
  ] as [string[], string | null, string, string?, string?][]) {
    const tree = [...CONNECTED.tree, kim];
    const looks = { activeChatChannelId: front, selectedNodeId, unreadChatTabs };
    await userEvent.click(screen.getByRole('tab', { name: 'Info' }));
    act(() => useMainStore.setState({ ...CONNECTED, ...chats, ...looks, tree }));
    if (draft) keepDraft(draftPlace(useMainStore.getState(), front), draft);
    await userEvent.click(screen.getByRole('tab', { name: /^Chat/ }));
    screen.getByText(receiver);
  }
});

test('a running recording is saved before the program quits', async () => {
  await showMainWindow();
  backEnd.answer('voice:stop-recording', { empty: false, recording: 'token' });
  backEnd.answer('app:show-save-dialog', '/home/me/call.wav');
  act(() => useMainStore.setState({ recording: true }));
  act(() => backEnd.emit('app:on-quit-confirm'));
  await userEvent.keyboard('{Enter}');
  await waitFor(() => expect(backEnd.sent('app:confirm-quit')).toContainEqual({ quit: true, tray: false }));
  const steps = ['connection:disconnect-all', 'app:show-save-dialog', 'app:write-binary-file', 'app:confirm-quit'];
  const order = backEnd.calls.map(({ channel }) => channel).filter((name) => steps.includes(name));
  expect(order.slice(-4)).toEqual(steps);
});

test('a recording is dropped only when the user says so, not by closing the dialog that saves it', async () => {
  await showMainWindow();
  render(<ConfirmHost />, { wrapper: I18nProvider });
  backEnd.answer('voice:stop-recording', { empty: false, recording: 'token' });
  const answers = [null, null, '/home/me/call.wav'];
  backEnd.answer('app:show-save-dialog', () => answers.shift()!);
  act(() => useMainStore.setState({ recording: true }));
  act(() => void useMainStore.getState().toggleRecording());
  for (const left of [1, 0]) {
    await screen.findByText(t('recording.discardMessage'));
    expect(answers).toHaveLength(left + 1);
    await userEvent.keyboard('{Escape}');
  }
  await waitFor(() => expect(backEnd.sent('app:write-binary-file')).toHaveLength(1));
  expect(backEnd.sent('voice:stop-recording')).toEqual([{ keep: true }]);
});

test('a whisper begun in a menu shows in the toolbar, and ends there', async () => {
  useMainStore.setState({ ...useMainStore.getInitialState(), ...CONNECTED });
  render(<Toolbar showMasterVolume />, { wrapper: I18nProvider });
  const whisperTo = (clientIds: number[], muted = false) => {
    const whisper = { muted, whisperHeld: true, whisperTarget: { nickname: 'Ada', clientIds, channelIds: [] } };
    act(() => useMainStore.setState(({ voiceState }) => ({ voiceState: { ...voiceState, ...whisper } })));
  };
  whisperTo([7]);
  expect(screen.getByTitle(t('whisper.stop')).textContent).toContain(t('toolbar.whisperActiveTarget', { name: 'Ada' }));
  whisperTo([7], true);
  expect(screen.getByTitle(t('whisper.stop')).textContent).toContain(t('whisper.silent'));
  whisperTo([]);
  expect(screen.getByTitle(t('whisper.stop')).textContent).toContain(t('whisper.unheard', { name: 'Ada' }));
  await userEvent.click(screen.getByTitle(t('whisper.stop')));
  expect(backEnd.sent('voice:stop-whisper')).toHaveLength(1);
  expect(screen.queryByTitle(t('whisper.stop'))).toBeNull();
});

test('the subscription button flips only on success, also for a hidden toolbar, and is on again after a drop', async () => {
  useMainStore.setState(CONNECTED);
  const { unmount } = render(<Toolbar showMasterVolume />, { wrapper: I18nProvider });
  const button = screen.getByLabelText(t('toolbar.unsubscribeAll'));
  backEnd.answer('connection:subscribe-all-channels', () => Promise.reject(new Error('flood')));
  await userEvent.click(button);
  backEnd.answer('connection:subscribe-all-channels', null);
  await userEvent.click(button);
  expect(backEnd.sent('connection:subscribe-all-channels')).toEqual(
    Array(2).fill({ subscribe: false, connectionId: 'c1' }),
  );
  await screen.findByLabelText(t('toolbar.subscribeAll'));
  unmount();
  render(<Toolbar showMasterVolume />, { wrapper: I18nProvider });
  screen.getByLabelText(t('toolbar.subscribeAll'));
  act(() => useMainStore.setState({ connections: [{ ...CONNECTED.connections[0], state: 'reconnecting' }] }));
  screen.getByLabelText(t('toolbar.unsubscribeAll'));
});

test('a microphone that is open on another server names it and does not look muted, and a click fetches it', async () => {
  const voiceState = { ...useMainStore.getInitialState().voiceState, pushToTalk: false, muted: true };
  const [one] = CONNECTED.connections;
  const connections = [
    { ...one, microphone: 'off' as const },
    { ...one, id: 'c2', label: 'Lighthouse' },
  ];
  useMainStore.setState({ ...CONNECTED, connections, voiceState });
  render(
    <>
      <ConnectionTabs />
      <Toolbar showMasterVolume />
    </>,
    { wrapper: I18nProvider },
  );
  const sign = screen.getByTitle(t('tabs.microphone'));
  expect(sign.closest('[role=tab]')!.textContent).toContain('Lighthouse');
  const button = screen.getByLabelText(t('toolbar.micElsewhere', { server: 'Lighthouse' }));
  screen.getByText(t('toolbar.heardElsewhere', { server: 'Lighthouse' }));
  expect(button.ariaPressed).toBe('false');
  expect(button.querySelector('.client-activate_microphone')).toBeTruthy();
  await userEvent.click(button);
  expect(backEnd.sent('voice:set-muted')).toEqual([false]);
  act(() => useMainStore.setState({ voiceState: { ...voiceState, whisperHeld: true } }));
  expect(screen.queryByTitle(t('tabs.microphone'))).toBeNull();
});

test('a microphone that is missing, or that nobody may hear, does not look open', async () => {
  const voiceState = { ...useMainStore.getInitialState().voiceState, pushToTalk: false };
  useMainStore.setState({ ...CONNECTED, voiceState });
  backEnd.answer('voice:get-device-faults', { input: 'No microphone', output: '' });
  render(<Toolbar showMasterVolume />, { wrapper: I18nProvider });
  expect((await screen.findByLabelText('No microphone')).querySelector('.client-activate_microphone')).toBeNull();
  act(() => backEnd.emit('voice:on-device-faults-changed', { input: '', output: 'No speakers' }));
  screen.getByLabelText(t('toolbar.micMute'));

  const connections = [{ ...CONNECTED.connections[0], microphone: 'powerless' as const }];
  act(() => useMainStore.setState({ connections }));
  screen.getByLabelText(t('toolbar.noTalkPower'));
  act(() => useMainStore.setState({ voiceState: { ...voiceState, whisperHeld: true } }));
  expect(screen.queryByText(t('toolbar.noTalkPower'))).toBeNull();

  for (const [state, microphone, muted, why] of [
    ['reconnecting', 'on', false, 'toolbar.noServer'],
    ['disconnected', 'off', false, 'toolbar.noServer'],
    ['connected', 'waits', true, 'log.microphoneWaits'],
  ] as const) {
    const connections = [{ ...CONNECTED.connections[0], state, microphone }];
    act(() => useMainStore.setState({ connections, voiceState: { ...voiceState, muted } }));
    screen.getByText(t(why, { server: 'One' }));
    expect(document.querySelector('.client-activate_microphone')).toBeNull();
  }
});

test('the status bar keeps stored choices against a fresh back end, and shows the first news not dismissed', async () => {
  localStorage.setItem('dvk2.statusBar.display', '{"ping":true}');
  localStorage.setItem('dvk2.statusNews.dismissed', '["old"]');
  backEnd.answer('connection:get-client-connection-info', { pingMs: 49.6 });
  backEnd.answer('app:get-status-news', [
    { id: 'old', text: 'Old' },
    { id: 'new', text: 'New', action: 'open-external', url: ' https://a/ ' },
  ]);
  backEnd.answer('connection:list', CONNECTED);
  useMainStore.setState(CONNECTED);
  render(<StatusBar />, { wrapper: I18nProvider });
  await screen.findByText(`${t('statusBar.connectedAs', { nickname: 'Me' })} · 50 ms`);
  expect(screen.getByTitle(t('statusBar.connectionQuality')).className).toContain('client-ping_4');
  expect(backEnd.sent('app:patch-status-bar-display-preferences')).toMatchObject([{ ping: true, nickname: true }]);

  await userEvent.click(await screen.findByText('New'));
  await userEvent.click(screen.getByLabelText(t('statusNews.dismissAria')));
  expect(backEnd.sent('app:open-external')).toEqual(['https://a/']);
  expect(localStorage.getItem('dvk2.statusNews.dismissed')).toBe('["old","new"]');
});

test.each([
  [12, 31, null, 'winter,newyear'],
  [2, 28, 'anything', 'winter'],
  [11, 1, null, 'halloween'],
  [11, 2, null, ''],
  [12, 24, 'none', ''],
])('the seasons of month %d, day %d with the override %s', (month, day, override, seasons) => {
  expect(seasonsOn(new Date(2030, month - 1, day), override).join()).toBe(seasons);
});
