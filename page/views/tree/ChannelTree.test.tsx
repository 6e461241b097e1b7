import { act, createEvent, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { RemoteIconResult, TreeNode } from '../../contract';
import { I18nProvider } from '../../i18n';
import { useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { ServerIcon } from '../shared/ServerIcon';
import { ChannelTree } from './ChannelTree';
import { ROW_HEIGHT, statusIconFor } from './rows';

const client = (id: number, name: string, channel: number, more?: Partial<TreeNode>): TreeNode => ({
  id: `u-${id}`,
  type: 'user',
  name,
  parentId: `ch-${channel}`,
  ...more,
});
const channel = (id: number, name: string, children: TreeNode[] = [], flags?: string[]): TreeNode => ({
  id: `ch-${id}`,
  type: 'channel',
  name,
  parentId: 'server-root',
  children,
  flags,
});

const CHANNELS = [
  channel(1, 'Lobby', [
    client(1, 'Me', 1, { flags: ['self'] }),
    client(2, 'Ann', 1, { meta: { country: 'T1' } }),
    client(3, 'Bob', 1),
  ]),
  channel(2, 'Games', [client(4, 'Cleo', 2)]),
  channel(3, '', [], ['spacer', 'align-repetitive']),
];

function show(children = CHANNELS) {
  const tree: TreeNode[] = [{ id: 'server-root', type: 'server', name: 'Server', parentId: null, children }];
  useMainStore.setState({
    ...useMainStore.getInitialState(),
    tree,
    connectionState: 'connected',
    activeConnectionId: 'c1',
  });
  return render(<ChannelTree />, { wrapper: I18nProvider });
}

const row = (name: string) => screen.getByText(name).closest<HTMLElement>('.tree-row')!;

/** `way` is how far the pointer goes. */
function drag(from: string, to: string, part = 0.5, way = 100, meanwhile = () => {}) {
  const dataTransfer = { setData() {} };
  const tree = screen.getByRole('tree');
  const clientY = parseFloat(row(to).style.top) + part * ROW_HEIGHT;
  const at = (clientX: number) => ({ clientX, clientY });
  fireEvent(row(from), Object.assign(createEvent.dragStart(row(from), { dataTransfer }), at(way)));
  fireEvent(tree, Object.assign(createEvent.dragOver(tree, { dataTransfer }), at(0)));
  meanwhile();
  fireEvent(tree, Object.assign(createEvent.dragOver(tree, { dataTransfer }), at(3)));
  fireEvent(tree, Object.assign(createEvent.drop(tree, { dataTransfer }), at(0)));
}

afterEach(() => void vi.useRealTimers());

test('of a large tree only the rows in view are drawn, and the keys still reach every one', async () => {
  show(Array.from({ length: 2000 }, (_, at) => channel(at + 1, `Room ${at + 1}`)));
  expect(screen.getAllByRole('treeitem').length).toBeLessThan(60);
  await userEvent.keyboard('{Tab}{End}{ArrowUp}{Enter}');
  expect(backEnd.sent('connection:join-channel')).toMatchObject([{ channelId: 'ch-1999' }]);

  fireEvent.scroll(screen.getByRole('tree').parentElement!, { target: { scrollTop: 1000 * ROW_HEIGHT } });
  expect(row('Room 1000').style.top).toBe(`${1000 * ROW_HEIGHT}px`);
  expect(document.activeElement).toBe(row('Room 1999'));
});

test('what is dropped lands where the mark is, also when other rows have come under the hand', () => {
  show();
  const somebodyComes = () => {
    const [server] = useMainStore.getState().tree;
    const [lobby, ...others] = CHANNELS;
    const children = [{ ...lobby, children: [client(9, 'Newcomer', 1), ...lobby.children!] }, ...others];
    act(() => useMainStore.setState({ tree: [{ ...server, children }] }));
  };
  drag('Ann', 'Games', 0.5, 100, somebodyComes);
  expect(backEnd.sent('connection:move-client')).toMatchObject([{ clientId: 2, channelId: 'ch-2' }]);
});

test('the left and right keys fold a channel', async () => {
  show();
  await userEvent.keyboard('{Tab}{ArrowDown}{ArrowLeft}');
  expect(screen.queryByText('Ann')).toBeNull();
  await userEvent.keyboard('{ArrowRight}');
  expect(row('Ann').getAttribute('aria-level')).toBe('3');
});

test('a double click joins a channel, a click only chooses it', () => {
  show();
  fireEvent.click(row('Lobby'));
  expect(backEnd.sent('connection:join-channel')).toEqual([]);
  fireEvent.doubleClick(row('Games'));
  expect(backEnd.sent('connection:join-channel')).toMatchObject([{ channelId: 'ch-2' }]);
});

test('a marquee selects clients, its click is swallowed, and dragging one of them moves all', () => {
  show();
  fireEvent.mouseDown(row('Ann'), { altKey: true, clientY: 3 * ROW_HEIGHT });
  fireEvent.mouseMove(window, { clientY: 6 * ROW_HEIGHT });
  fireEvent.mouseUp(window);
  fireEvent.click(row('Ann'), { altKey: true });
  drag('Ann', 'Me');
  drag('Ann', 'Cleo');
  // Also to where they are: they may be on their way to somewhere else.
  expect(backEnd.sent('connection:move-clients')).toMatchObject([
    { clientIds: [2, 3], channelId: 'ch-1' },
    { clientIds: [2, 3], channelId: 'ch-2' },
  ]);
});

test('a click with Ctrl chooses a further client, or one less, and shows who was chosen last', () => {
  show();
  fireEvent.click(row('Ann'));
  fireEvent.click(row('Bob'), { ctrlKey: true });
  expect(useMainStore.getState()).toMatchObject({ selectedNodeIds: ['u-2', 'u-3'], userInfo: { nickname: 'Bob' } });
  fireEvent.click(row('Bob'), { ctrlKey: true });
  expect(useMainStore.getState()).toMatchObject({ selectedNodeIds: ['u-2'], userInfo: { nickname: 'Ann' } });
});

test.each([
  [0.2, 'before'],
  [0.7, 'child'],
  [0.8, 'after'],
])('a channel dropped at %d of a row goes %s, and never into itself', (part, mode) => {
  show([
    channel(1, 'Lobby', [client(2, 'Ann', 1)]),
    channel(2, 'Games', [{ ...channel(3, 'Chess'), parentId: 'ch-2' }]),
  ]);
  drag('Games', 'Games', part);
  drag('Games', 'Ann', part);
  drag('Games', 'Chess', part);
  drag('Games', 'Lobby', part);
  expect(backEnd.sent('connection:move-channels')).toEqual([
    { channelIds: ['ch-2'], targetChannelId: 'ch-1', mode, connectionId: 'c1' },
  ]);
});

test('nothing is dropped into a heading, and no heading below a channel', () => {
  show([
    channel(1, 'Lobby', [{ ...channel(5, 'Corner'), parentId: 'ch-1' }, client(2, 'Ann', 1)]),
    channel(2, 'Play', [], ['spacer']),
  ]);
  drag('Ann', 'Play');
  drag('Play', 'Corner');
  drag('Lobby', 'Play', 0.45);
  drag('Play', 'Lobby', 0.6);
  expect(backEnd.sent('connection:move-clients')).toEqual([]);
  expect(backEnd.sent('connection:move-channels')).toMatchObject([
    { channelIds: ['ch-1'], mode: 'before' },
    { channelIds: ['ch-2'], mode: 'after' },
  ]);
});

test('a slip of the mouse is a click, and where a moved channel was and went stands in the log', async () => {
  show();
  for (const [from, to, way] of [
    ['Games', 'Lobby', 10],
    ['Lobby', 'Lobby', 100],
  ] as const) {
    drag(from, to, 0.5, way);
    expect(row(from).classList).toContain('selected');
  }
  expect(backEnd.sent('connection:move-channels')).toEqual([]);
  drag('Games', 'Lobby', 0.5, 30);
  await waitFor(() => expect(useMainStore.getState().eventLog[0]?.text).toMatch(/Games.+→.+Lobby/));
});

test('a second click on the own client renames it; Escape sends nothing', async () => {
  show();
  await userEvent.click(row('Me'));
  await userEvent.click(row('Me'));
  await userEvent.keyboard('No{Escape}{F2} New me {Enter}');
  expect(backEnd.sent('connection:set-own-nickname')).toMatchObject([{ nickname: 'New me' }]);
});

test.each([
  ['channel', ['own-channel', 'full'], {}, 'channel_green_subscribed'],
  ['channel', ['full', 'password'], {}, 'channel_red_subscribed'],
  ['user', ['away'], { locallyMuted: true }, 'input_muted_local'],
  ['user', ['input-muted', 'output-muted'], { talking: true }, 'output_muted'],
  ['user', ['channel-commander'], { talking: true }, 'player_commander_on'],
  ['bot', [], { talking: true, whispering: true }, 'player_whisper'],
] as const)('the icon of a %s with %j and %j', (type, flags, circumstances, icon) => {
  expect(statusIconFor(client(1, '', 1, { type, flags: [...flags] }), circumstances)).toBe(`client-${icon}`);
});

test('an icon that was not to be had is tried again while it is in sight, and when its server is there', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answers: RemoteIconResult[] = [{ status: 'empty' }, { status: 'empty' }, { status: 'loaded', url: 'c.png' }];
  backEnd.answer('icons:resolve', () => answers.shift()!);
  const { container } = render(<ServerIcon iconId={300} />);
  await act(() => vi.advanceTimersByTimeAsync(11_000));
  expect(backEnd.sent('icons:resolve')).toHaveLength(2);
  await act(async () => backEnd.emit('connection:on-state-changed', 'connected'));
  expect(container.querySelector('img')?.getAttribute('src')).toBe('c.png');
});

test('a server icon is asked for once, again after a passing failure or a change, and not after a refusal', async () => {
  vi.useFakeTimers();
  const answers: RemoteIconResult[] = [
    { status: 'error', passing: true },
    { status: 'loaded', url: 'a.png' },
    { status: 'loaded', url: 'b.gif?v=2' },
  ];
  backEnd.answer('icons:resolve', ({ iconId }) => (iconId === 500 ? answers.shift()! : { status: 'error' as const }));
  const { container, rerender } = render(
    [500, 500, 600, 2000].map((iconId, at) => <ServerIcon key={at} iconId={iconId} />),
  );
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(backEnd.sent('icons:resolve')).toMatchObject([{ iconId: 500 }, { iconId: 600 }, { iconId: 500 }]);

  vi.useRealTimers();
  backEnd.emit('icons:on-changed', { iconId: 500 });
  const source = () => container.querySelector('img')?.getAttribute('src');
  await waitFor(() => expect(source()).toBe('b.gif?v=2'));
  fireEvent.error(container.querySelector('img')!);
  expect(source()).toBe('b.svg?v=2');

  rerender([]);
  answers.push({ status: 'loaded', url: 'c.png' });
  backEnd.emit('icons:on-changed', { iconId: 500 }); // while nobody sees any
  rerender([<ServerIcon key={0} iconId={500} />]);
  await waitFor(() => expect(source()).toBe('c.png'));
});

test('a reconnection can be given up where the tree was', async () => {
  show();
  act(() => useMainStore.setState({ tree: [], connectionState: 'reconnecting' }));
  await userEvent.click(screen.getByRole('button', { name: 'Wiederverbindung abbrechen' }));
  expect(backEnd.sent('connection:disconnect')).toHaveLength(1);
});

test('in the place of the tree stands why the connection has ended, and the way back to the server before', async () => {
  show([]);
  const ended = { title: 'Connection failed', message: 'Wrong server password' };
  const at = { id: 'c1', visit: 3, label: 'b', address: 'b.test' };
  const tab = { ...at, state: 'error', ended, serverBefore: 'Home' } as const;
  act(() => useMainStore.setState({ tree: [], connectionState: 'error', connections: [tab] }));
  screen.getByText('Connection failed');
  screen.getByText('Wrong server password');
  await userEvent.click(screen.getByRole('button', { name: 'Zurück zu Home' }));
  expect(backEnd.sent('connection:go-back')).toEqual([{ connectionId: 'c1', visit: 3 }]);
});
