import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test } from 'vitest';
import type { Bookmark } from '../../contract';
import { mainStore, useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, lateAnswer } from '../../testing/server';
import { fillIn, press, showInEnglish, withIdentities } from '../../testing/views';
import { followDrafts, forgetDrafts } from '../../window/drafts';
import BookmarkManager from './BookmarkManager';

const home: Bookmark = { id: 'h', label: 'Home', address: 'home', nickname: 'Ada', password: 'secret' };
const work: Bookmark = { id: 'w', label: 'Work', address: 'work', nickname: 'Orvane User', useForumIdentity: true };
const shownLabel = () => screen.getByLabelText<HTMLInputElement>('Favorite name').value;

async function open(bookmarks: Bookmark[], focus = '') {
  location.hash = `dialog/favorites?focus=${focus}`;
  answerAsServer();
  backEnd.answer('bookmarks:list', bookmarks);
  useMainStore.setState(useMainStore.getInitialState(), true);
  showInEnglish(<BookmarkManager />);
  await screen.findByLabelText('Favorite name');
}

beforeEach(() => {
  withIdentities('Ada');
});

test('a new bookmark is shown and reported under the label that the store gave it', async () => {
  backEnd.answer('bookmarks:save', (saved) => [home, { ...saved, id: 'n', label: 'Home (1)' }]);
  await open([home]);
  await press('New');
  await fillIn('Favorite name', 'Home');
  expect(screen.getByRole('button', { name: 'Save' })).toHaveProperty('disabled', true);
  await fillIn('Server address', 'other');
  await fillIn('Nickname', ' ');
  await userEvent.dblClick(screen.getByRole('button', { name: 'Save' }));
  await waitFor(() => expect(shownLabel()).toBe('Home (1)'));
  expect(mainStore().uiToast).toBe('Favorite created: Home (1)');
  expect(backEnd.sent('bookmarks:save')).toMatchObject([{ nickname: 'Another Orvane user' }]);
});

test('an emptied field is cleared, and saving stays with the bookmark that was edited', async () => {
  backEnd.answer('bookmarks:save', [home, work]);
  await open([home, work], 'w');
  expect(shownLabel()).toBe('Work');
  await press(/Home/, 'option');
  await fillIn('Server password', '');
  act(() => useMainStore.setState({ bookmarks: [{ ...home }, { ...work }] }));
  await press('Save');
  await waitFor(() => expect(mainStore().uiToast).toBe('Favorite saved: Home'));
  expect(backEnd.sent('bookmarks:save')).toMatchObject([{ id: 'h', password: null }]);
  expect(shownLabel()).toBe('Home');
});

test('connecting takes what was typed, and keeps it', async () => {
  backEnd.answer('bookmarks:save', (saved) => [{ ...home, ...saved }]);
  await open([home]);
  await fillIn('Server password', 'new');
  await press('New tab');
  await waitFor(() => expect(backEnd.sent('connection:connect')).toMatchObject([{ address: 'home', password: 'new' }]));
  expect(backEnd.sent('bookmarks:save')).toMatchObject([{ id: 'h', password: 'new' }]);
});

test('signed out of the forum, saving keeps the wish for its identity; a refusal is shown', async () => {
  backEnd.answer('bookmarks:save', () => Promise.reject(new Error('Platte voll')));
  await open([work]);
  await press('Save');
  await waitFor(() => expect(mainStore().uiToast).toBe('Platte voll'));
  expect(backEnd.sent('bookmarks:save')[0]).not.toHaveProperty('useForumIdentity');
});

test('without bookmarks it begins with a new one', async () => {
  await open([]);
  expect(shownLabel()).toBe('New favorite');
});

test('opening it again on a bookmark goes back to that one', async () => {
  await open([home, work], 'w');
  await press(/Home/, 'option');
  expect(shownLabel()).toBe('Home');
  act(() => void window.dispatchEvent(new HashChangeEvent('hashchange')));
  expect(shownLabel()).toBe('Work');
});

test('what is typed waits with its bookmark, and comes back whole but for its password', async () => {
  followDrafts();
  await open([home, work], 'w');
  const valueOf = (label: string) => screen.getByLabelText<HTMLInputElement>(label).value;
  await fillIn('Server address', 'work.test');
  await fillIn('Server password', 'typed');
  await press('New');
  await fillIn('Favorite name', 'Club');
  await press(/Work/, 'option');
  expect([valueOf('Server address'), valueOf('Server password')]).toEqual(['work.test', 'typed']);
  cleanup();
  document.dispatchEvent(new Event('visibilitychange'));
  forgetDrafts(); // the page was ended
  followDrafts();

  await open([home, work], 'w');
  expect([valueOf('Server address'), valueOf('Server password')]).toEqual(['work.test', '']);
  const isOff = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Save' }).disabled;
  expect(isOff()).toBe(true);
  await press('Leave it empty');
  expect(isOff()).toBe(false);
  await press(/Club/, 'option');
  expect(shownLabel()).toBe('Club');
  await press('Discard');
  expect(shownLabel()).toBe('New favorite');
  await press(/Work/, 'option');
  await press('Discard');
  expect([valueOf('Server address'), screen.queryByText('Discard')]).toEqual(['work', null]);
});

test('"Connect on startup" is saved at once, without what else was typed, which may be saved right after it', async () => {
  const first = lateAnswer();
  backEnd.answer('bookmarks:save', async (saved) => {
    if (backEnd.sent('bookmarks:save').length === 1) await first.ask();
    return [{ ...home, ...saved }];
  });
  await open([home]);
  await fillIn('Server address', 'half');
  fireEvent.click(screen.getByLabelText('Connect on startup'));
  await press('Save');
  await act(async () => first.give(null));
  await waitFor(() => expect(screen.getByLabelText('Connect on startup')).toHaveProperty('checked', true));
  expect(backEnd.sent('bookmarks:save')).toMatchObject([
    { id: 'h', address: 'home', connectOnStartup: true },
    { id: 'h', address: 'half', connectOnStartup: true },
  ]);
});
