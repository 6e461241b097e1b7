import { act, fireEvent, screen, waitFor, within } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import { mainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, settled, startConnected } from '../../testing/server';
import { press, showWindow } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import DescriptionWindow from './DescriptionWindow';
import { wrap } from './wrap';

test.each([
  ['say hi', 4, 6, 'say [b]hi[/b]', 4, 13],
  ['say hi', 6, 6, 'say hi[b][/b]', 9, 9],
])('bold in "%s" from %i to %i', (text, start, end, ...expected) =>
  expect(Object.values(wrap({ text, start, end }, '[b]', '[/b]'))).toEqual(expected),
);

const state = {
  mode: 'server',
  channelId: 'ch-1',
  initialDescription: 'old',
  showPreview: true,
  connectionId: 'a',
} as const;

beforeEach(answerAsServer);

test('a live description is previewed, saved and closed; a refusal stays on the screen', async () => {
  backEnd.answer('app:get-channel-description-window-state', state);
  showWindow(<DescriptionWindow />);
  fireEvent.change(await screen.findByRole('textbox'), { target: { value: 'new' } });
  await press('Preview');
  backEnd.answer('connection:edit-channel', () => Promise.reject(new Error('refused')));
  await press('Apply');
  await screen.findByText('refused');
  backEnd.answer('connection:edit-channel', null);
  await press('Apply');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  const sent = { channelId: 'ch-1', description: 'new', connectionId: 'a' };
  expect(backEnd.sent('app:preview-channel-description')).toEqual([sent]);
  expect(backEnd.sent('connection:edit-channel')).toEqual([sent, sent]);
  expect(backEnd.sent('app:clear-channel-description-preview')).toHaveLength(1);
});

test('what somebody else has written meanwhile is replaced only when that is wanted', async () => {
  backEnd.answer('app:get-channel-description-window-state', state);
  backEnd.answer('connection:get-channel-edit-details', { description: 'theirs' });
  showWindow([<DescriptionWindow key={0} />, <ConfirmHost key={1} />]);
  fireEvent.change(await screen.findByRole('textbox'), { target: { value: 'new' } });
  await press('Apply');
  const question = within(await screen.findByRole('alertdialog'));
  question.getByText(/theirs/);
  fireEvent.click(question.getByText('Cancel'));
  await act(settled);
  expect([backEnd.sent('connection:edit-channel'), backEnd.windowOperations]).toEqual([[], []]);
  expect(screen.getByRole('textbox')).toHaveProperty('value', 'new');
});

test('opened again for the same text, it keeps what was typed; for another one it begins anew', async () => {
  const openAgain = () => act(async () => void window.dispatchEvent(new HashChangeEvent('hashchange')));
  backEnd.answer('app:get-channel-description-window-state', state);
  showWindow(<DescriptionWindow />);
  fireEvent.change(await screen.findByRole('textbox'), { target: { value: 'new' } });
  await openAgain();
  await act(settled);
  expect(screen.getByRole('textbox')).toHaveProperty('value', 'new');
  backEnd.answer('app:get-channel-description-window-state', { ...state, channelId: 'ch-2' });
  await openAgain();
  await waitFor(() => expect(screen.getByRole('textbox')).toHaveProperty('value', 'old'));
});

test('of the colours tried in the picker the last one stays, and none when it is cancelled', async () => {
  backEnd.answer('app:get-channel-description-window-state', state);
  showWindow(<DescriptionWindow />);
  const field = await screen.findByRole<HTMLTextAreaElement>('textbox');
  const picker = screen.getByLabelText<HTMLInputElement>('Text color');
  const seen = [];
  for (const tried of [
    ['#ff0000', '#00ff00'],
    ['#00ff00', picker.value],
  ]) {
    fireEvent.click(picker);
    for (const value of tried) fireEvent.change(picker, { target: { value } });
    fireEvent.focus(window);
    seen.push(field.value);
  }
  expect(seen).toEqual(Array(2).fill('[color=#00ff00][/color]old'));
  fireEvent.click(picker);
  fireEvent.change(picker, { target: { value: '#3399ff' } });
  expect(field.value).toContain('[color=#3399ff]');
});

test('a form gets its text back, and its editor has no preview', async () => {
  backEnd.answer('app:get-channel-description-window-state', { ...state, mode: 'form', source: 's' });
  backEnd.answer('app:apply-channel-description', { ok: true });
  showWindow(<DescriptionWindow />);
  await press('Apply');
  await act(settled);
  expect(screen.queryByText('Preview')).toBeNull();
  expect(backEnd.sent('app:apply-channel-description')).toEqual([
    { description: 'old', source: 's', channelId: 'ch-1' },
  ]);
});

test('when its form has gone, the text goes to the server, or stays for a channel that is not there yet', async () => {
  backEnd.answer('app:apply-channel-description', { ok: false });
  backEnd.answer('connection:edit-channel', null);
  for (const channelId of [undefined, 'ch-1']) {
    backEnd.answer('app:get-channel-description-window-state', { ...state, mode: 'form', source: 's', channelId });
    const { unmount } = showWindow(<DescriptionWindow />);
    await act(settled);
    fireEvent.change(await screen.findByRole('textbox'), { target: { value: 'new' } });
    await press('Apply');
    if (!channelId) await screen.findByText(/new channel was being created is closed/);
    else await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
    expect(screen.getByRole('textbox')).toHaveProperty('value', channelId ? 'old' : 'new');
    unmount();
  }
  expect(backEnd.sent('connection:edit-channel')).toEqual([
    { channelId: 'ch-1', description: 'new', connectionId: 'a' },
  ]);
});

test('the main window shows a preview, and moves only for its own server', async () => {
  await startConnected();
  for (const connectionId of ['b', 'a']) {
    backEnd.emit('app:on-channel-description-preview', { channelId: 'ch-2', description: 'new', connectionId });
    expect(mainStore().channelDescriptionPreview).toEqual({ channelId: 'ch-2', text: 'new', connectionId });
    expect(mainStore().selectedNodeId).toBe(connectionId === 'a' ? 'ch-2' : 'server-root');
  }
  backEnd.emit('app:on-channel-description-preview-cleared');
  expect(mainStore().channelDescriptionPreview).toBeNull();
});
