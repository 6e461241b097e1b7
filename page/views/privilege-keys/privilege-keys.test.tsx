import { act, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, lateAnswer, settled, startConnected, tabs } from '../../testing/server';
import { fillIn, press, showWindow } from '../../testing/views';
import { FirstAdminDialog } from '../main/FirstAdminDialog';
import PrivilegeKeysWindow from './PrivilegeKeysWindow';

test('a new server asks for its key once, while it is shown, says when the key is wrong, and can be left', async () => {
  await startConnected();
  showWindow(<FirstAdminDialog />);
  const ask = (connectionId: string) =>
    act(() => backEnd.emit('connection:on-privilege-key-requested', { connectionId, serverName: 'Home' }));
  ask('b');
  expect(screen.queryByText('Become server admin')).toBeNull();
  ask('a');
  await screen.findByText('Become server admin');
  backEnd.answer('connection:use-privilege-key', () => Promise.reject(new Error('privilege-key-invalid')));
  await userEvent.type(screen.getByPlaceholderText('Paste the key here'), ' wrong ');
  await press('Redeem');
  await screen.findByText('Wrong privilege key, please check it.');
  expect(backEnd.sent('connection:use-privilege-key')).toEqual([{ token: 'wrong', connectionId: 'a' }]);
  const answer = lateAnswer();
  backEnd.answer('connection:use-privilege-key', answer.ask);
  await press('Redeem');
  await press('Cancel');
  await waitFor(() => expect(screen.queryByText('Become server admin')).toBeNull());
  await act(async () => answer.give(null));
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('b')));
  await screen.findByText('Become server admin');
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('a')));
  expect(screen.queryByText('Become server admin')).toBeNull();
});

test('a key gives a normal group unless told otherwise, and only a changed description can be saved', async () => {
  answerAsServer();
  const group = { iconId: 0, sortId: 0, savedb: true, nameMode: 0 };
  backEnd.answer('permissions:list-groups', [
    { ...group, id: 1, name: 'Template', type: 0 },
    { ...group, id: 6, name: 'Admins', type: 1 },
    { ...group, id: 7, name: 'Members', type: 1 },
  ]);
  const token = '12345678901234567890123';
  backEnd.answer('connection:list-privilege-keys', [{ token, type: 0, groupId: 6, channelId: 0, description: 'Ada' }]);
  backEnd.answer('connection:create-privilege-key', { token: 'fresh' });
  showWindow(<PrivilegeKeysWindow />);
  await screen.findByText('1234567890…67890123');
  await press('New key');
  await press('Create key');
  await press('Create another');
  await userEvent.selectOptions(screen.getByLabelText('Server group'), 'Members');
  await fillIn('Description', 'Kim');
  await press('Create key');
  await press('Create another');
  await press('Create key');
  await screen.findByText('fresh');
  const asked = { type: 0, channelId: 0, connectionId: 'a' };
  expect(backEnd.sent('connection:create-privilege-key')).toEqual([
    { ...asked, groupId: 6, description: '' },
    { ...asked, groupId: 7, description: 'Kim' },
    { ...asked, groupId: 7, description: '' },
  ]);
  await userEvent.click(screen.getByText('Ada'));
  const save = await screen.findByRole<HTMLButtonElement>('button', { name: 'Save' });
  expect(save.disabled).toBe(true);
  await fillIn('Description', 'Bo');
  await press('Save');
  await waitFor(() =>
    expect(backEnd.sent('connection:edit-privilege-key')).toEqual([
      { token, description: 'Bo', deleteActionIds: [], connectionId: 'a' },
    ]),
  );
  await act(settled);
});

test('what the list lacks is asked for key by key, until the window closes', async () => {
  answerAsServer();
  backEnd.answer('permissions:list-groups', [
    { iconId: 0, sortId: 0, savedb: true, nameMode: 0, id: 6, name: 'Crew', type: 1 },
  ]);
  const keys = ['one', 'two', 'three'].map((token) => ({
    token,
    type: 0,
    groupId: 0,
    channelId: 0,
    description: token,
  }));
  backEnd.answer('connection:list-privilege-keys', [
    keys[0],
    ...keys.slice(1).map((key) => ({ ...key, incomplete: true })),
  ]);
  const last = lateAnswer();
  backEnd.answer('connection:get-privilege-key-actions', ({ token }) =>
    token === 'two' ? [{ actionId: 1, type: 1, id1: 6, id2: 0, text: '' }] : last.ask(),
  );
  const { unmount } = showWindow(<PrivilegeKeysWindow />);
  await screen.findByText('Crew');
  unmount();
  last.give([]);
  await act(settled);
  expect(backEnd.sent('connection:get-privilege-key-actions')).toMatchObject([{ token: 'two' }, { token: 'three' }]);
});
