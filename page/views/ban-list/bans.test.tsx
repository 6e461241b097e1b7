import { act, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test } from 'vitest';
import { closeWindow } from '../../bridge';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, lateAnswer, settled, tabs } from '../../testing/server';
import { fillIn, press, showWindow } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import { OUTCOME } from '../../window/use-action';
import BanListWindow from './BanListWindow';

const BANS = [
  { banId: 1, name: 'Kim', reason: 'spam', invokerName: 'me', created: 1000, durationSeconds: 3600 },
  { banId: 2, ip: '192.0.2.1', reason: '', created: 2000, durationSeconds: 0 },
  { banId: 3, uid: 'abc=', reason: 'spam', created: 2000, durationSeconds: 0 },
];
const targets = () =>
  screen.getAllByRole('row').flatMap((row) => row.querySelector('.yorn-two-lines span')?.textContent ?? []);

beforeEach(() => {
  answerAsServer();
  backEnd.answer('connection:list-bans', BANS);
});

async function open() {
  showWindow([<BanListWindow key={0} />, <ConfirmHost key={1} />]);
  await screen.findByText('Kim');
}

test('bans are sorted, filtered and chosen by keys', async () => {
  await open();
  expect(targets()).toEqual(['192.0.2.1', 'abc=', 'Kim']);
  await press('Duration');
  expect(targets()).toEqual(['Kim', '192.0.2.1', 'abc=']);
  await press('Duration');
  expect(targets()).toEqual(['192.0.2.1', 'abc=', 'Kim']);
  screen.getByRole('grid').focus();
  await userEvent.keyboard('{ArrowDown}{End}{Enter}');
  expect(screen.getByRole('heading', { level: 2 }).textContent).toBe('Edit ban #1');
  await press('Mine 1', 'radio');
  expect(targets()).toEqual(['Kim']);
});

test('an edit that the server confirms late leaves the form alone that was opened since', async () => {
  await open();
  const answer = lateAnswer();
  backEnd.answer('connection:edit-ban', answer.ask);
  const heading = () => screen.getByRole('heading', { level: 2 }).textContent;
  await userEvent.dblClick(screen.getByText('Kim'));
  await fillIn('Reason', 'noise');
  await press('Save');
  await userEvent.dblClick(screen.getByText('abc='));
  await fillIn('Reason', 'half');
  await act(async () => answer.give(null));
  expect([heading(), screen.getByLabelText<HTMLTextAreaElement>('Reason').value]).toEqual(['Edit ban #3', 'half']);
});

test('an edit outlives its window, and when the server refuses it the log says so', async () => {
  const told: string[] = [];
  window.addEventListener(OUTCOME, (event) => told.push((event as CustomEvent).detail), { once: true });
  await open();
  const answer = lateAnswer();
  backEnd.answer('connection:edit-ban', answer.ask);
  await userEvent.dblClick(screen.getByText('Kim'));
  await press('Save');
  await act(closeWindow);
  expect([backEnd.sent('app:hide-current-window').length, backEnd.windowOperations]).toEqual([1, []]);
  await act(async () => answer.give(Promise.reject(new Error('refused'))));
  await act(settled);
  expect([told, backEnd.sent('app:take-back')]).toEqual([[expect.stringMatching(/Kim.* — refused$/)], []]);
  expect(backEnd.windowOperations).toEqual(['close']);
});

test('an emptied form bans nobody, and the reason that failed is kept', async () => {
  await open();
  await press('Add ban');
  await press('Ban');
  await screen.findByText('Please enter a name, unique ID, IP or hardware ID.');
  backEnd.answer('connection:add-ban', () => Promise.reject(new Error('refused')));
  await fillIn('IP', ' 192.0.2.9 ');
  await press('1 day', 'radio');
  await press('Ban');
  await screen.findByText('refused');
  expect(backEnd.sent('connection:add-ban')).toEqual([
    { ip: '192.0.2.9', reason: '', durationSeconds: 86_400, connectionId: 'a' },
  ]);
});

test("a ban of the user's own address is asked about first", async () => {
  await open();
  backEnd.answer('connection:add-ban', ({ banOwnAddress }) =>
    banOwnAddress ? null : Promise.reject(new Error('bans-own-address')),
  );
  await press('Add ban');
  await fillIn('IP', '192.0.2.9');
  await press('Ban');
  await screen.findByText(/This is your own IP address/);
  await press('OK');
  await waitFor(() => expect(screen.queryByRole('heading', { name: 'Add ban' })).toBeNull());
  expect(backEnd.sent('connection:add-ban')).toHaveLength(2);
});

test('who has closed the window says no to what it would still ask', async () => {
  await open();
  const answer = lateAnswer();
  backEnd.answer('connection:add-ban', answer.ask);
  await press('Add ban');
  await fillIn('IP', '192.0.2.9');
  await press('Ban');
  await act(closeWindow);
  await act(async () => answer.give(Promise.reject(new Error('bans-own-address'))));
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect([screen.queryByRole('alertdialog'), backEnd.sent('connection:add-ban').length]).toEqual([null, 1]);
});

test('the question about a ban ends with the server that it is on', async () => {
  await open();
  await userEvent.click(screen.getByText('Kim'));
  await press('Unban');
  const others = lateAnswer();
  backEnd.answer('connection:list-bans', others.ask);
  await screen.findByText('Really delete ban #1?');
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('b')));
  expect(screen.queryByText('Kim')).toBeNull();
  expect(screen.queryByText('Really delete ban #1?')).toBeNull();
  others.give([]);
  await act(settled);
  expect(backEnd.sent('connection:delete-ban')).toEqual([]);
  await waitFor(() => expect(screen.queryByText('No ban selected')).not.toBeNull());
});

test('what is chosen while a slow server lifts a ban stays chosen', async () => {
  const lifted = lateAnswer();
  backEnd.answer('connection:delete-ban', lifted.ask);
  await open();
  await userEvent.click(screen.getByText('Kim'));
  await press('Unban');
  await screen.findByText('Really delete ban #1?');
  await userEvent.keyboard('{Tab}{Enter}');
  await userEvent.click(screen.getByText('abc='));
  await act(async () => lifted.give(null));
  expect(screen.getByRole('row', { selected: true }).textContent).toContain('abc=');
});

test('a ban that somebody else lifts while it is edited does not become a new one', async () => {
  await open();
  await userEvent.dblClick(screen.getByText('Kim'));
  backEnd.answer('connection:list-bans', BANS.slice(1));
  await press('Refresh');
  await waitFor(() => expect(targets()).toHaveLength(2));
  await press('Save');
  await act(settled);
  expect([backEnd.sent('connection:add-ban').length, backEnd.sent('connection:edit-ban').length]).toEqual([0, 1]);
});

test('a list that is opened while the connection is restored is not empty, and loads afterwards', async () => {
  backEnd.answer('connection:list', tabs('a', ['a'], 'reconnecting'));
  showWindow(<BanListWindow />);
  await screen.findByText('Reconnecting…');
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('a')));
  await screen.findByText('Kim');
});
