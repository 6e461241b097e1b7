import { act, fireEvent, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { mainStore } from '../../store';
import { OFFLINE_MESSAGES_COUNTED } from '../../store/told';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, settled, tabs } from '../../testing/server';
import { fillIn, press, showWindow } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import AdminToolWindow from './AdminToolWindow';

async function open(query: string) {
  location.hash = `#dialog/admin-tool?${query}`;
  await settled();
  onTestFinished(() => void (location.hash = ''));
  showWindow(
    <>
      <AdminToolWindow />
      <ConfirmHost />
    </>,
  );
}

beforeEach(answerAsServer);

const MESSAGES = ['1', '2'].map((id) => ({
  id,
  senderUid: 'kim=',
  senderName: 'Kim',
  subject: `About ${id}`,
  timestamp: Number(id),
  read: false,
}));

test('a message that is opened is read, and its reply goes to whoever wrote it', async () => {
  const counts: unknown[] = [];
  const mainWindow = new BroadcastChannel('orvane.windows');
  mainWindow.onmessage = ({ data }) => data.topic === OFFLINE_MESSAGES_COUNTED.name && counts.push(data.value.unread);
  onTestFinished(() => mainWindow.close());
  backEnd.answer('connection:list-offline-messages', MESSAGES);
  backEnd.answer('connection:get-offline-message', ({ id }) => ({
    ...MESSAGES[id - 1],
    message: 'Hello!',
    read: true,
  }));
  await open('mode=inbox');
  await userEvent.click(await screen.findByText('About 2'));
  await screen.findByText('Hello!');
  await screen.findByText('1 unread · 2 total');
  await waitFor(() => expect(counts).toEqual([2, 1]));

  backEnd.answer('app:open-dialog-window', ({ view, params }) => {
    location.hash = `#dialog/${view}?${new URLSearchParams(params)}`;
  });
  await press('Reply');
  await screen.findByRole('heading', { name: 'Kim' });
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('b')));
  await fillIn('Subject', ' Re ');
  await fillIn('Message', 'Yes');
  backEnd.answer('connection:send-offline-message', () => Promise.reject(new Error('insufficient client permissions')));
  await press('Send offline message');
  await screen.findByText('insufficient client permissions');
  expect(backEnd.windowOperations).not.toContain('close');
  backEnd.answer('connection:send-offline-message', null);
  await press('Send offline message');
  await waitFor(() => expect(backEnd.windowOperations).toContain('close'));
  expect(mainStore().eventLog[0].text).toBe('Write offline message — Action completed.');
  expect(backEnd.sent('connection:send-offline-message').at(-1)).toEqual({
    recipientUid: 'kim=',
    subject: 'Re',
    message: 'Yes',
    connectionId: 'a',
  });
});

test('a message that the arrow keys only pass can be deleted unread', async () => {
  backEnd.answer('connection:list-offline-messages', MESSAGES);
  await open('mode=inbox');
  await screen.findByText('About 1');
  for (const key of ['ArrowDown', 'ArrowDown']) fireEvent.keyDown(screen.getByRole('grid'), { key });
  fireEvent.click(screen.getAllByRole('button', { name: 'Delete' })[1]);
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByText('Delete', { selector: 'button' }));
  await waitFor(() => expect(backEnd.sent('connection:delete-offline-message')).toMatchObject([{ id: '1' }]));
  expect(backEnd.sent('connection:get-offline-message')).not.toContainEqual(expect.objectContaining({ id: '2' }));
});

test('complaints are grouped by person, not by name, and all about one can go at once', async () => {
  const complaint = { fromName: 'Ada', message: '', timestamp: 1 };
  const about = [
    [1, 'Kim', 5],
    [2, 'Kim', 5],
    [1, 'Bo', 6],
    [1, 'Kim', 7],
  ] as const;
  backEnd.answer(
    'connection:list-complaints',
    about.map(([fromDatabaseId, targetName, targetDatabaseId]) => {
      return { ...complaint, fromDatabaseId, targetName, targetDatabaseId };
    }),
  );
  await open('mode=complaints');
  await screen.findByText('Bo');
  await press('Group by target', 'checkbox');
  expect([...document.querySelectorAll('strong')].map(({ textContent }) => textContent)).toEqual([
    'Bo (1)',
    'Kim (1)',
    'Kim (2)',
  ]);
  await userEvent.click(screen.getByText('Bo'));
  expect(screen.queryByRole('button', { name: /Delete all/ })).toBeNull();
  await userEvent.click(screen.getAllByText('Kim')[1]);
  await press('Delete all complaints about “Kim”');
  await screen.findByText('Really delete “Complaints: Kim (2)”?');
  fireEvent.click(within(screen.getByRole('alertdialog')).getByText('Delete', { selector: 'button' }));
  await act(settled);
  expect(backEnd.sent('connection:delete-complaints')).toEqual([{ targetDatabaseId: 5, connectionId: 'a' }]);
});

test('a complaint that somebody files shows by itself', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true, advanceTimeDelta: 200 });
  onTestFinished(() => void vi.useRealTimers());
  backEnd.answer('connection:list-complaints', []);
  await open('mode=complaints');
  await screen.findByText('Complaints appear here as soon as someone files one.');
  const complaint = { targetDatabaseId: 5, targetName: 'Kim', fromDatabaseId: 1, fromName: 'Ada', timestamp: 1 };
  backEnd.answer('connection:list-complaints', [{ ...complaint, message: 'too loud' }]);
  await act(async () => void (await vi.advanceTimersByTimeAsync(30_000)));
  await screen.findByText('too loud');
});

test('a complaint that is filed while the question about the others is open stays', async () => {
  const from = (fromDatabaseId: number) => {
    return { fromDatabaseId, fromName: 'Ada', message: '', timestamp: 1, targetName: 'Kim', targetDatabaseId: 5 };
  };
  backEnd.answer('connection:list-complaints', [from(1), from(2)]);
  await open('mode=complaints');
  await userEvent.click((await screen.findAllByText('Kim'))[0]);
  await press('Delete all complaints about “Kim”');
  backEnd.answer('connection:list-complaints', [from(1), from(2), from(3)]);
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByText('Delete', { selector: 'button' }));
  await waitFor(() =>
    expect(backEnd.sent('connection:delete-complaint')).toMatchObject([{ fromDatabaseId: 1 }, { fromDatabaseId: 2 }]),
  );
  expect(backEnd.sent('connection:delete-complaints')).toEqual([]);
});

test('a complaint about somebody goes to the server that he is on, whichever is active', async () => {
  await open('mode=complaintForm&db=7&name=Kim&connectionId=b');
  await screen.findByRole('heading', { name: 'Kim' });
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('a')));
  await fillIn('Reason', 'Shouts');
  await press('Submit complaint');
  await act(settled);
  expect(backEnd.sent('connection:add-complaint')).toEqual([
    { targetDatabaseId: 7, message: 'Shouts', connectionId: 'b' },
  ]);
});

test("what is typed for one server's guests is gone when the window shows another server", async () => {
  await open('mode=tempPasswords');
  await fillIn('Password', 'guest');
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('b')));
  expect((await screen.findByLabelText<HTMLInputElement>('Password')).value).toBe('');
  await press(/Random/);
  fireEvent.change(screen.getByRole('spinbutton'), { target: { value: '0' } });
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Create password' }).disabled).toBe(true);
  await press('1 week', 'radio');
  await press('Create password');
  await act(settled);
  expect(backEnd.sent('connection:create-temporary-server-password')).toEqual([
    expect.objectContaining({
      password: expect.stringMatching(/^[0-9a-f]{16}$/),
      durationSeconds: 604_800,
      connectionId: 'b',
    }),
  ]);
});

test('older entries of the log are put behind the newer ones, until there are none', async () => {
  backEnd.answer('connection:view-server-log', ({ beginPosition }) =>
    beginPosition === undefined
      ? { lines: ['[2024-05-01 12:00:00.123][ERROR] BanAdded — Kim id=5'], lastPosition: 9, fileSize: 0 }
      : { lines: beginPosition === 9 ? ['old'] : [], lastPosition: beginPosition === 9 ? 4 : 0, fileSize: 0 },
  );
  await open('mode=serverLog');
  await screen.findByText('BanAdded');
  await press(/Load older/);
  await screen.findByText('2 of 2 lines');
  await press('Errors 1', 'radio');
  await screen.findByText('1 of 2 lines');
  await press(/Load older/);
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>('button', { name: /Load older/ }).disabled).toBe(true),
  );
});

test('the overview names where each permission comes from, and what takes effect', async () => {
  const permissions = [{ id: 1, name: 'i_power', description: '' }];
  backEnd.answer('permissions:get-catalog', { permissions, groups: [], isForeign: true });
  backEnd.answer('permissions:list-groups', ({ target }) => [{ id: 6, name: `${target} admins`, type: 1 }]);
  const entry = { type: 0, id1: 6, id2: 0, permissionId: 1, value: 75, negated: false, skip: false, granted: false };
  backEnd.answer('connection:get-permission-overview', [entry, { ...entry, type: 3, id1: 1, id2: 6, value: 10 }]);
  await open('mode=permissionOverview&db=7&cid=1&name=Kim');
  await screen.findByText('server admins (Server group)');
  expect(screen.getAllByText('#1')).toHaveLength(2);
  backEnd.answer('permissions:get-catalog', { permissions, groups: [] });
  await act(async () => backEnd.emit('permissions:on-own-changed', { connectionId: 'a' }));
  expect(await screen.findAllByText('i_power')).toHaveLength(2);
  await press('Effective 1', 'radio');
  await screen.findByText('channel admins · Lobby (Channel group)');
  expect(screen.queryByText('server admins (Server group)')).toBeNull();

  backEnd.answer('permissions:get-catalog', () => Promise.reject(new Error('refused')));
  await press('Refresh');
  await screen.findByText('refused');
  screen.getByText('channel admins · Lobby (Channel group)');
});
