import { act, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, lateAnswer, settled } from '../../testing/server';
import { fillIn, press, showWindow } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import ServerEditWindow from './ServerEditWindow';

beforeEach(() => {
  answerAsServer();
  backEnd.answer('connection:get-editable-server-properties', {
    virtualserver_name: 'Home',
    virtualserver_maxclients: 32,
    virtualserver_codec_encryption_mode: 0,
    virtualserver_default_server_group: 7,
  });
  backEnd.answer('permissions:list-groups', [{ id: 8, name: 'Guest' }]);
});

test('only changes are sent, and nothing can be typed until the server has them', async () => {
  const answer = lateAnswer();
  backEnd.answer('connection:edit-server', answer.ask);
  showWindow(<ServerEditWindow />);
  await fillIn('Password', 'secret');
  await userEvent.clear(screen.getByLabelText('Maximum clients'));
  await userEvent.tab();
  await press('Security', 'tab');
  await userEvent.selectOptions(screen.getByLabelText('Voice encryption of channels'), 'Globally on');
  await press('Apply');
  await waitFor(() => expect(backEnd.sent('connection:edit-server')).toHaveLength(1));
  await press('General', 'tab');
  const password = screen.getByLabelText<HTMLInputElement>('Password');
  expect([password.value, password.matches(':disabled')]).toEqual(['secret', true]);
  await act(async () => answer.give(null));
  expect([password.value, password.matches(':disabled')]).toEqual(['', false]);
  expect(screen.queryByText(/^Unsaved changes/)).toBeNull();
  expect(backEnd.sent('connection:edit-server')).toEqual([
    {
      virtualserver_codec_encryption_mode: 2,
      virtualserver_password: 'secret',
      connectionId: 'a',
    },
  ]);
  await press('Miscellaneous', 'tab');
  await screen.findByText('Unknown (#7)');
});

test('an answer that comes late changes nothing in the window that was opened since', async () => {
  const answer = lateAnswer();
  backEnd.answer('connection:edit-server', answer.ask);
  const first = showWindow(<ServerEditWindow />);
  await fillIn('Server name', 'Hall');
  await press('OK');
  await waitFor(() => expect(backEnd.sent('connection:edit-server')).toHaveLength(1));
  first.unmount();
  backEnd.answer('connection:get-editable-server-properties', { virtualserver_name: 'Hall' });
  showWindow(<ServerEditWindow />);
  await screen.findByDisplayValue('Hall');
  await fillIn('Password', 'secret');
  await act(async () => answer.give(null));
  expect(screen.getByLabelText<HTMLInputElement>('Server name').value).toBe('Hall');
});

test('a number that is none has to be put right before another tab shows', async () => {
  showWindow(<ServerEditWindow />);
  await userEvent.type(await screen.findByLabelText('Maximum clients'), '{Control>}a{/Control}-5');
  await userEvent.click(screen.getByRole('tab', { name: 'Security' }));
  screen.getByText('Only digits are understood here');
  expect(document.activeElement).toBe(screen.getByLabelText('Maximum clients'));
});

test("another administrator's words are replaced only when that is wanted", async () => {
  const answer = (virtualserver_welcomemessage: string) =>
    backEnd.answer('connection:get-editable-server-properties', {
      virtualserver_name: 'Home',
      virtualserver_welcomemessage,
    });
  answer('old');
  showWindow([<ServerEditWindow key={0} />, <ConfirmHost key={1} />]);
  await fillIn('Welcome message', 'mine');
  answer('theirs');
  await press('OK');
  await screen.findByText(/theirs/);
  await userEvent.keyboard('{Escape}');
  await act(settled);
  expect([backEnd.sent('connection:edit-server'), backEnd.windowOperations]).toEqual([[], []]);
  await press('OK');
  await press('Replace');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect(backEnd.sent('connection:edit-server')).toMatchObject([{ virtualserver_welcomemessage: 'mine' }]);
});

test('a refusal keeps the window open, and nothing is sent for no change', async () => {
  backEnd.answer('connection:edit-server', () => Promise.reject(new Error('refused')));
  showWindow(<ServerEditWindow />);
  await fillIn('Server name', 'Hall');
  await press('OK');
  await screen.findByText('refused');
  await fillIn('Server name', 'Home');
  await act(settled);
  expect(backEnd.windowOperations).toEqual([]);
  await press('OK');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect(backEnd.sent('connection:edit-server')).toHaveLength(1);
});
