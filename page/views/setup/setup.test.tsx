import { act, screen, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import { useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { tabs } from '../../testing/server';
import { fillIn, press, showInEnglish, withIdentities } from '../../testing/views';
import { applyPersistedAudioSettings } from '../../voice-control/start-audio';
import { TextPromptHost } from '../window/TextPromptHost';
import { FirstStart } from './FirstStart';

const COMPLETED = 'orvane.settings.setup.completed';

test('a new user is led to a nickname and to devices, although the start has stored defaults by then', async () => {
  withIdentities('Orvane Yorn');
  backEnd.answer('voice:get-devices', { inputs: [{ id: 'ma-USB', name: 'USB' }], outputs: [] });
  await applyPersistedAudioSettings();
  showInEnglish(<FirstStart />);
  await press('Next');
  await fillIn('Nickname', 'New identity');
  await press('Next');
  await screen.findByText('Please enter a nickname.');
  await fillIn('Nickname', ' Ada ');
  await press('Next');
  await screen.findByRole('option', { name: 'USB' });
  await fillIn('Microphone', 'ma-USB');
  await press('Next');
  expect(localStorage.getItem(COMPLETED)).toBeNull();
  await press('Finish');

  await waitFor(() => expect(localStorage.getItem(COMPLETED)).toBe('1'));
  expect(backEnd.sent('identity:rename')).toEqual([{ id: 'id-0', name: 'Ada' }]);
  expect(backEnd.sent('voice:set-input-device').at(-1)).toEqual({ id: 'ma-USB', name: 'USB' });
});

test('the wizard covers neither a server that a link has led to nor why it was left, and comes then', async () => {
  withIdentities('Orvane Yorn');
  showInEnglish(<FirstStart />);
  await press('Next');
  await fillIn('Nickname', 'Ada');
  act(() => useMainStore.setState(tabs('a', ['a'])));
  expect(screen.queryByRole('dialog')).toBeNull();
  const disconnectNotice = { title: 'Kicked', message: '', timestamp: 0 };
  act(() => useMainStore.setState({ ...tabs('a', ['a'], 'disconnected'), disconnectNotice }));
  expect(screen.queryByRole('dialog')).toBeNull();
  act(() => useMainStore.setState({ disconnectNotice: null }));
  await screen.findByDisplayValue('Ada');
});

test('an earlier user without a name is only asked for one, and must answer', async () => {
  withIdentities('Standard Identity');
  localStorage.setItem('orvane.settings.audio.inputDeviceId', 'ma-USB');
  showInEnglish([<FirstStart key={0} />, <TextPromptHost key={1} />]);
  await fillIn('Nickname', 'Ada');
  expect(screen.queryByRole('button', { name: /Cancel|Close/ })).toBeNull();
  await press('OK');
  await waitFor(() => expect(backEnd.sent('identity:rename')).toEqual([{ id: 'id-0', name: 'Ada' }]));
  expect(localStorage.getItem(COMPLETED)).toBe('1');
});

test('the last nickname names the identity without a question', async () => {
  withIdentities('Neue Identität');
  localStorage.setItem('orvane.client.lastNickname', 'Ada');
  showInEnglish(<FirstStart />);
  await waitFor(() => expect(backEnd.sent('identity:rename')).toEqual([{ id: 'id-0', name: 'Ada' }]));
  expect(screen.queryByRole('dialog')).toBeNull();
});
