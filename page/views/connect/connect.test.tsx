import { fireEvent, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import { useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { fillIn, press, showInEnglish, withIdentities } from '../../testing/views';
import ConnectWindow from './ConnectWindow';
import { TextPromptHost } from '../window/TextPromptHost';

const ADDRESS = 'Server address or nickname';

beforeEach(() => {
  location.hash = 'connect';
  useMainStore.setState(useMainStore.getInitialState());
  backEnd.answer('connection:list', { connections: [], activeConnectionId: null });
  backEnd.answer('connection:get-state', 'disconnected');
  backEnd.answer('connection:get-tree', []);
});

test('without a nickname it asks for one, names the identity after it and connects', async () => {
  withIdentities('Orvane Yorn');
  showInEnglish([<ConnectWindow key={0} />, <TextPromptHost key={1} />]);
  await press('Connect');
  await screen.findByText('Please enter a server address.');
  await fillIn(ADDRESS, ' voice.example ');
  await press('More');
  await fillIn('One-time privilege key', '  ');
  await press('Connect');
  await fillIn('Nickname', 'Orvane User');
  await press('OK');
  await screen.findByText('Please enter a nickname of your own.');
  await fillIn('Nickname', 'Ada');
  await press('OK');

  await waitFor(() => expect(backEnd.windowOperations).toContain('close'));
  expect(backEnd.sent('identity:rename')).toEqual([{ id: 'id-0', name: 'Ada' }]);
  const [request] = backEnd.sent('connection:connect');
  expect(request).toMatchObject({ address: 'voice.example', nickname: 'Ada', identityId: 'id-0', newTab: false });
  expect(request).not.toHaveProperty('privilegeKey');
  expect(localStorage.getItem('orvane.connect.lastAddress')).toBe('voice.example');
});

test('the forum profile goes with the active identity, and a refusal keeps the form', async () => {
  withIdentities('Ada');
  localStorage.setItem('orvane.settings.profiles.defaultId', 'forum-7');
  backEnd.answer('forum:get-identity', { userId: 7, username: 'Lady', verified: true });
  backEnd.answer('connection:connect', () => Promise.reject(new Error('Kein Schlüssel')));
  showInEnglish(<ConnectWindow />);
  await fillIn(ADDRESS, 'voice.example');
  await press('Connect');

  await screen.findByText('Kein Schlüssel');
  expect(backEnd.sent('connection:connect')).toMatchObject([
    { nickname: 'Lady', identityId: 'id-0', useForumIdentity: true },
  ]);
  expect(screen.getByLabelText(ADDRESS)).toHaveProperty('value', 'voice.example');
  expect(backEnd.windowOperations).toEqual([]);
});

test('what is typed replaces the last address', async () => {
  localStorage.setItem('orvane.connect.lastAddress', 'last.example');
  showInEnglish(<ConnectWindow />);
  const { selectionStart, selectionEnd } = await screen.findByLabelText<HTMLInputElement>(ADDRESS);
  expect([selectionStart, selectionEnd]).toEqual([0, 'last.example'.length]);
});

test('in the tab of a lost server it is about that one, as whom one was there', async () => {
  withIdentities('Ada', 'Second');
  localStorage.setItem('orvane.connect.lastAddress', 'last.example');
  const ended = { title: 'Connection failed', message: 'Wrong server password', isPasswordWrong: true };
  const at = { address: 'lost.example', identity: 'id-1', nickname: 'Eve' };
  const connections = [{ id: 'a', label: 'Lost', state: 'error' as const, ended, ...at }];
  backEnd.answer('connection:list', { connections, activeConnectionId: 'a' });
  showInEnglish(<ConnectWindow />);
  expect(await screen.findByLabelText('Server password')).toBe(document.activeElement);
  await press('Connect');
  await waitFor(() => expect(backEnd.sent('connection:connect')).toHaveLength(1));
  expect(backEnd.sent('connection:connect')[0]).toMatchObject({
    address: at.address,
    identityId: 'id-1',
    nickname: 'Eve',
    connectionId: 'a',
  });
  // That identity is for this server only, unless it is chosen.
  const standard = () => localStorage.getItem('orvane.settings.profiles.defaultId');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect(standard()).toBeNull();
  await waitFor(() => expect(screen.getByRole('button', { name: 'Connect' })).toHaveProperty('disabled', false));
  fireEvent.change(screen.getByLabelText('Identity'), { target: { value: 'id-0' } });
  await press('Connect');
  await waitFor(() => expect(standard()).toBe('id-0'));
});
