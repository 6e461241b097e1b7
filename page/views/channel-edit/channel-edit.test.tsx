import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { ChannelEditDetails, TreeNode } from '../../contract';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, channel, lateAnswer, serverTree, settled } from '../../testing/server';
import { fillIn, press, showInEnglish } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import { NotSentYet } from '../shared/NotSentYet';
import ChannelEditWindow from './ChannelEditWindow';
import { bandwidthOf, NO_POWERS } from './form';

const details: ChannelEditDetails = {
  channelId: 'ch-2',
  name: 'Hall',
  passwordSet: true,
  topic: 'old',
  description: '',
  phoneticName: '',
  iconId: 0,
  channelType: 'permanent',
  isDefault: true,
  orderAfterChannelId: 'ch-9',
  siblings: [{ channelId: 'ch-1', name: 'Lobby' }],
  neededTalkPower: 0,
  codec: 4,
  codecQuality: 6,
  encrypted: false,
  deleteDelay: 60,
  maxClients: 'unlimited',
  maxFamilyClients: 'inherited',
  neededPowers: { ...NO_POWERS, join: 10 },
};

beforeEach(() => {
  answerAsServer();
  backEnd.answer('connection:get-tree', () => serverTree(channel(1, 'Lobby'), channel(2, 'Hall')));
  backEnd.answer('connection:get-channel-edit-details', details);
});

async function open(query: string) {
  location.hash = `channel-edit?${query}&connectionId=a`;
  onTestFinished(() => void (location.hash = ''));
  showInEnglish(<ChannelEditWindow />);
  await act(settled);
}
const isOff = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled;

test('only what was changed is sent, also after later answers', async () => {
  const fresh = lateAnswer();
  backEnd.answer('connection:get-channel-edit-details', ({ refresh }) => (refresh ? fresh.ask() : details));
  await open('mode=edit&channelId=ch-2&name=Hall');
  const isClosed = (label: string) => screen.getByLabelText<HTMLInputElement>(label).disabled;
  expect([isClosed('Topic'), isClosed('Description')]).toEqual([false, true]);
  await act(async () => fresh.give({ ...details, topic: 'older' }));
  expect(isClosed('Description')).toBe(false);
  await fillIn('Topic', 'new');
  await press('Edit description');
  const [{ source }] = backEnd.sent('app:open-channel-description-window') as { source: string }[];
  await press('Permissions', 'tab');
  for (const [from, description] of [
    ['another', 'no'],
    [source, 'yes'],
  ])
    act(() => backEnd.emit('app:on-channel-description-applied', { source: from, description }));
  fireEvent.click(screen.getByLabelText('Default channel'));
  await fillIn('Join:', '20');
  await press('Apply');
  // Nothing is left to be sent, and it isn't sending any more.
  await waitFor(() => expect([isOff('Apply'), isOff('OK')]).toEqual([true, false]));
  expect(backEnd.sent('connection:edit-channel')).toEqual([
    { channelId: 'ch-2', topic: 'new', description: 'yes', neededPowers: { join: 20 }, connectionId: 'a' },
  ]);
  await press('OK');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect(backEnd.sent('connection:edit-channel')).toHaveLength(1);
});

test('a description that its own window gives back while the form is closed is still to be saved', async () => {
  const answer = lateAnswer();
  backEnd.answer('connection:edit-channel', answer.ask);
  await open('mode=edit&channelId=ch-2&name=Hall');
  await fillIn('Topic', 'new');
  await press('Edit description');
  await press('Apply');
  await waitFor(() => expect(backEnd.sent('connection:edit-channel')).toMatchObject([{ topic: 'new' }]));
  expect(screen.getByLabelText('Topic').matches(':disabled')).toBe(true);
  const [{ source }] = backEnd.sent('app:open-channel-description-window') as { source: string }[];
  act(() => backEnd.emit('app:on-channel-description-applied', { source, description: 'Rules' }));
  backEnd.answer('connection:get-channel-edit-details', { ...details, topic: 'new' });
  await act(async () => answer.give(null));
  await screen.findByText('Unsaved changes: Description');
  expect(screen.getByLabelText<HTMLInputElement>('Description').value).toBe('Rules');
});

test('what was typed for one channel is not saved on another one that has got its number', async () => {
  await open('mode=edit&channelId=ch-2&name=Hall');
  showInEnglish(<ConfirmHost />);
  await fillIn('Topic', 'quiet, please');
  const tell = (...channels: TreeNode[]) =>
    act(async () => backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree: serverTree(...channels) }));
  const isDeleted = () => screen.queryByText('Channel Hall has been deleted.') !== null;
  await tell(); // the connection is lost
  expect(isDeleted()).toBe(false);
  await tell(channel(1, 'Lobby'));
  expect([isDeleted(), isOff('Apply')]).toEqual([true, true]);
  await tell(channel(1, 'Lobby'), channel(2, 'Square'));
  backEnd.answer('connection:get-channel-edit-details', { ...details, name: 'Square' });
  await press('Apply');
  await screen.findByText(/“Square”/);
  await userEvent.keyboard('{Escape}');
  await act(settled);
  expect(backEnd.sent('connection:edit-channel')).toEqual([]);
  await press('Apply');
  await press('Save');
  await waitFor(() => expect(backEnd.sent('connection:edit-channel')).toMatchObject([{ topic: 'quiet, please' }]));
});

test.each(['Topic', 'Description'])(
  "another administrator's %s is replaced only when that is wanted",
  async (label) => {
    await open('mode=edit&channelId=ch-2&name=Hall');
    showInEnglish(<ConfirmHost />);
    await fillIn(label, 'mine');
    backEnd.answer('connection:get-channel-edit-details', { ...details, [label.toLowerCase()]: 'theirs' });
    await press('OK');
    await screen.findByText(/theirs/);
    await userEvent.keyboard('{Escape}');
    await act(settled);
    expect([backEnd.sent('connection:edit-channel'), backEnd.windowOperations]).toEqual([[], []]);
    await press('OK');
    await press('Replace');
    await waitFor(() =>
      expect(backEnd.sent('connection:edit-channel')).toMatchObject([{ [label.toLowerCase()]: 'mine' }]),
    );
  },
);

test('what comes back is offered beside a description that has changed since, and never replaces it unasked', async () => {
  const describe = (description: string) =>
    backEnd.answer('connection:get-channel-edit-details', ({ refresh }) => ({
      ...details,
      description: refresh ? description : '',
    }));
  const openAgain = async () => {
    cleanup();
    await open('mode=edit&channelId=ch-2&name=Hall');
    showInEnglish(<NotSentYet />);
  };
  const description = () => screen.getByLabelText<HTMLInputElement>('Description').value;
  describe('Rules of 2025');
  await openAgain();
  await fillIn('Description', 'No rules');
  await openAgain();
  expect([description(), screen.queryByText('Not sent: “No rules”')]).toEqual(['No rules', null]);

  describe('Rules of 2026');
  await openAgain();
  expect(description()).toBe('Rules of 2026');
  await fillIn('Topic', 'friday');
  await press('Apply');
  await waitFor(() => expect(backEnd.sent('connection:edit-channel')).toMatchObject([{ topic: 'friday' }]));
  expect(backEnd.sent('connection:edit-channel')[0]).not.toHaveProperty('description');
  screen.getByText('Not sent: “No rules”');
  await press('Go on with it');
  expect([description(), screen.queryByText('Not sent: “No rules”')]).toEqual(['No rules', null]);
});

test('after a failed load nothing can be saved', async () => {
  backEnd.answer('connection:get-channel-edit-details', () => Promise.reject(new Error('refused')));
  await open('mode=edit&channelId=ch-2&name=Hall');
  await screen.findByText('refused');
  await fillIn('Topic', 'new');
  expect([isOff('Apply'), isOff('OK')]).toEqual([true, true]);
});

test('a new channel goes last, with the chosen preset; "-" is a password like any other', async () => {
  await open('mode=create&name=');
  await fillIn('Name', ' Music ');
  await fillIn('Password', '-');
  await press('Audio', 'tab');
  await press('Music', 'radio');
  fireEvent.change(screen.getByLabelText('Quality'), { target: { value: 10 } });
  expect(screen.getByLabelText<HTMLInputElement>('Custom').checked).toBe(true);
  expect(screen.queryByText(/13\.90 KiB/)).not.toBeNull();
  await press('OK');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect(backEnd.sent('connection:create-channel')).toMatchObject([
    { name: 'Music', password: '-', codec: 5, codecQuality: 10, orderAfterChannelId: 'ch-2' },
  ]);
});

test('a channel that a slow server has made all the same is not made twice', async () => {
  await open('mode=create&name=');
  await fillIn('Name', 'Music');
  backEnd.answer('connection:create-channel', () => {
    backEnd.answer('connection:get-tree', serverTree(channel(9, 'Music')));
    return Promise.reject(new Error('Command timeout: channelcreate'));
  });
  await press('OK');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
});

test.each([
  ['refuses its needed power', 'Channel saved, but not all needed powers'],
  ['answers too late', 'Command timeout: channelcreate'],
])('a new channel stays in its window, and is no second one, when the server %s', async (_, failure) => {
  await open('mode=create&name=');
  await fillIn('Name', 'Staff room');
  await press('Permissions', 'tab');
  await fillIn('Join:', '75');
  backEnd.answer('connection:create-channel', () => {
    backEnd.answer('connection:get-tree', serverTree(channel(9, 'Staff room')));
    return Promise.reject(new Error(failure));
  });
  backEnd.answer('connection:edit-channel', () => Promise.reject(new Error('join: refused')));
  await press('OK');
  await screen.findByText(/open to everybody.*join: refused/s);
  expect(backEnd.windowOperations).toEqual([]);
  backEnd.answer('connection:edit-channel', null);
  await fillIn('Join:', '50');
  await press('OK');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect(backEnd.sent('connection:create-channel')).toHaveLength(1);
  expect(backEnd.sent('connection:edit-channel')).toEqual(
    [75, 50].map((join) => ({ channelId: 'ch-9', neededPowers: { join }, connectionId: 'a' })),
  );
});

test('a limit that a word replaced comes back with "Limited", also after a look at another tab', async () => {
  backEnd.answer('connection:get-channel-edit-details', { ...details, maxClients: 32 });
  await open('mode=edit&channelId=ch-2&name=Hall');
  await press('Advanced', 'tab');
  fireEvent.click(screen.getAllByLabelText('Unlimited')[0]);
  await press('Audio', 'tab');
  await press('Advanced', 'tab');
  fireEvent.click(screen.getAllByLabelText('Limited')[0]);
  expect(screen.getByLabelText<HTMLInputElement>('Maximum clients').value).toBe('32');
});

test('speech at the usual quality needs 5.71 KiB/s', () =>
  expect(bandwidthOf({ codec: 4, codecQuality: 6 }).toFixed(2)).toBe('5.71'));

test('a refusal goes when what it is about is changed, and a new channel says where it will be', async () => {
  backEnd.answer('connection:create-channel', () => Promise.reject(new Error('name in use')));
  await open('mode=create&parentChannelId=ch-1');
  screen.getByText('Below “Lobby”');
  await fillIn('Name', 'Hall');
  await press('OK');
  await screen.findByText('name in use');
  await fillIn('Name', 'Hall 2');
  expect(screen.queryByText('name in use')).toBeNull();
});
