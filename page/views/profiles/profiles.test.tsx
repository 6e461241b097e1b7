import { fireEvent, screen, waitFor, within } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import { DEFAULT_IDENTITY_KEY } from '../../services/profiles/identities';
import { backEnd } from '../../testing/backEnd';
import { fillIn, press, showInEnglish, withIdentities } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import { IDENTITY_CREATED } from './profile-list';
import ProfilesWindow from './ProfilesWindow';

const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });

test('an identity is deleted only after a question, and is then the default no longer', async () => {
  const identities = withIdentities('Ada', 'Bob');
  backEnd.answer('identity:delete', () => identities.pop());
  localStorage.setItem(DEFAULT_IDENTITY_KEY, 'id-1');
  showInEnglish([<ProfilesWindow key="window" />, <ConfirmHost key="question" />]);
  await screen.findByRole('heading', { name: 'Bob' });
  await press('Delete');
  await press('Cancel');
  await waitFor(() => expect(button('Delete').disabled).toBe(false));
  expect(backEnd.sent('identity:delete')).toEqual([]);

  await press('Delete');
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete' }));
  await screen.findByRole('heading', { name: 'Ada' });
  expect(backEnd.sent('identity:delete')).toEqual(['id-1']);
  expect(localStorage.getItem(DEFAULT_IDENTITY_KEY)).toBeNull();
  await waitFor(() => expect(button('Delete').title).toBe('At least one identity must remain.'));
});

test('the forum profile becomes the default without changing the active identity', async () => {
  withIdentities('Ada');
  backEnd.answer('forum:get-identity', { userId: 7, username: 'Lady', verified: true });
  showInEnglish(<ProfilesWindow />);
  await press(/Lady/, 'option');
  await press('Set as default');
  await waitFor(() => expect(localStorage.getItem(DEFAULT_IDENTITY_KEY)).toBe('forum-7'));
  expect(backEnd.sent('identity:set-active')).toEqual([]);
});

test('leaving the name field renames, unless the name is blank or the same', async () => {
  withIdentities('Ada');
  showInEnglish(<ProfilesWindow />);
  for (const name of [' ', ' Ada', 'Eve ']) {
    await fillIn('Nickname', name);
    fireEvent.blur(screen.getByLabelText('Nickname'));
  }
  expect(backEnd.sent('identity:rename')).toEqual([{ id: 'id-0', name: 'Eve' }]);
});

test('a new identity is chosen at once, so its name is not typed over another one', async () => {
  withIdentities('Ada', 'Bob');
  const createWindow = new BroadcastChannel('orvane.windows');
  onTestFinished(() => createWindow.close());
  showInEnglish(<ProfilesWindow />);
  await screen.findByRole('heading', { name: 'Ada' });
  createWindow.postMessage({ topic: IDENTITY_CREATED.name, value: 'id-1' });
  await screen.findByRole('heading', { name: 'Bob' });
});
