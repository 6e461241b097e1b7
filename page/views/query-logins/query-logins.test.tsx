import { screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer } from '../../testing/server';
import { fillIn, press, showInEnglish } from '../../testing/views';
import QueryLoginsWindow from './QueryLoginsWindow';

test('a new login shows its password until it is put away, and deleting one asks first', async () => {
  answerAsServer();
  backEnd.answer('connection:list-queries', () => Promise.reject(Object.assign(new Error('nothing'), { id: 1281 })));
  showInEnglish(<QueryLoginsWindow />);
  await screen.findByText('No queries');
  backEnd.answer('connection:list-queries', [{ username: 'bot' }]);
  backEnd.answer('connection:create-query', { username: 'bot', password: 'pw12' });
  await press(/New login/);
  await fillIn('Username', ' bo ');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Create' }).disabled).toBe(true);
  await fillIn('Username', ' bot ');
  await press('Create');
  await screen.findByText('••••••••');
  await userEvent.keyboard('{Escape}');
  expect(backEnd.windowOperations).not.toContain('close');
  await press('Show');
  await screen.findByText('pw12');
  await press('Done');
  expect(screen.queryByText('pw12')).toBeNull();

  await press('Delete');
  expect(backEnd.sent('connection:delete-query')).toEqual([]);
  await press('Delete');
  await waitFor(() =>
    expect(backEnd.sent('connection:delete-query')).toEqual([{ username: 'bot', connectionId: 'a' }]),
  );
});
