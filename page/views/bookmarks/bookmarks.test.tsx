import { act, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import type { Bookmark } from '../../contract';
import { mainStore, useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { fillIn, press, showInEnglish, withIdentities } from '../../testing/views';
import BookmarkManager from './BookmarkManager';

const home: Bookmark = { id: 'h', label: 'Home', address: 'home', nickname: 'Ada', password: 'secret' };
const work: Bookmark = { id: 'w', label: 'Work', address: 'work', nickname: 'Orvane User', useForumIdentity: true };
const shownLabel = () => screen.getByLabelText<HTMLInputElement>('Favorite name').value;

function open(bookmarks: Bookmark[], bookmarkFocusId: string | null = null) {
  useMainStore.setState({ ...useMainStore.getInitialState(), bookmarks, bookmarkFocusId, bookmarkDialogOpen: true });
  showInEnglish(<BookmarkManager />);
}

beforeEach(() => {
  location.hash = 'dialog/favorites';
  withIdentities('Ada');
});

test('a new bookmark is shown and reported under the label that the store gave it', async () => {
  backEnd.answer('bookmarks:save', (saved) => [home, { ...saved, id: 'n', label: 'Home (1)' }]);
  open([home]);
  await press('New');
  await fillIn('Favorite name', 'Home');
  expect(screen.getByRole('button', { name: 'Save' })).toHaveProperty('disabled', true);
  await fillIn('Server address', 'other');
  await fillIn('Nickname', ' ');
  await press('Save');
  await waitFor(() => expect(shownLabel()).toBe('Home (1)'));
  expect(mainStore().uiToast).toBe('Favorite created: Home (1)');
  expect(backEnd.sent('bookmarks:save')).toMatchObject([{ nickname: 'Another Orvane user' }]);
});

test('an emptied field is cleared, and saving stays with the bookmark that was edited', async () => {
  backEnd.answer('bookmarks:save', [home, work]);
  open([home, work], 'w');
  expect(shownLabel()).toBe('Work');
  await press(/Home/, 'option');
  await fillIn('Server password', '');
  act(() => useMainStore.setState({ bookmarks: [{ ...home }, { ...work }] }));
  await press('Save');
  await waitFor(() => expect(mainStore().uiToast).toBe('Favorite saved: Home'));
  expect(backEnd.sent('bookmarks:save')).toMatchObject([{ id: 'h', password: null }]);
  expect(shownLabel()).toBe('Home');
});

test('signed out of the forum, saving keeps the wish for its identity; a refusal is shown', async () => {
  backEnd.answer('bookmarks:save', () => Promise.reject(new Error('Platte voll')));
  open([work]);
  await press('Save');
  await waitFor(() => expect(mainStore().uiToast).toBe('Platte voll'));
  expect(backEnd.sent('bookmarks:save')[0]).not.toHaveProperty('useForumIdentity');
});

test('without bookmarks it begins with a new one', () => {
  open([]);
  expect(shownLabel()).toBe('New favorite');
});
