import { readFileSync } from 'node:fs';
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { ForumBadge } from '../../../contract';
import { takeForumIdentity } from '../../../store/forum';
import { backEnd } from '../../../testing/backEnd';
import { fillIn, press, showInEnglish } from '../../../testing/views';
import { ForumBadge as BadgePicture } from '../../shared/ForumBadge';
import SettingsWindow from '../SettingsWindow';
import { forumPage } from './ForumPage';
import { arrange, isTeamBadge, put } from './slots';

const badge = (id: number, name: string, slot?: number): ForumBadge => ({
  id,
  name,
  imageUrl: `http://f/${id}.png`,
  slot,
});
const [gold, silver, bronze, team] = [badge(1, 'Gold', 2), badge(2, 'Silver', 1), badge(3, 'Bronze'), badge(4, 'Team')];
const ANN = { username: 'Ann', userId: 9, verified: true, badges: [gold] };

const NAMES: { slug: string; name: string; permanent: boolean }[] = JSON.parse(
  readFileSync('tests/vectors/team-badges.json', 'utf8'),
);
function showSettings() {
  history.replaceState(null, '', '#settings?page=forum');
  backEnd.answer('forum:get-identity', ANN);
  showInEnglish(<SettingsWindow />);
}

test.each(NAMES)('$slug $name is a team badge: $permanent', (one) => expect(isTeamBadge(one)).toBe(one.permanent));

test('badges fill the slots in their order, and one that is dropped on another takes its place', () => {
  const state = { badges: [team, gold, silver], owned: [], permanentBadges: [], equipMax: 12 };
  const { slots, team: locked } = arrange(state);
  expect([slots.length, locked]).toEqual([8, [team]]);
  expect(slots.slice(0, 3)).toEqual([silver, gold, null]);
  expect(put([silver, gold, null], silver, 2)).toEqual([null, gold, silver]);
  expect(put([silver, gold, null], silver, 1)).toEqual([gold, silver, null]);
  expect(arrange({ ...state, equipMax: 0 }).slots).toHaveLength(3);
});

test('badges are chosen by clicks, and a click right after a drop does nothing', async () => {
  backEnd.answer('forum:get-badges-state', {
    badges: [gold],
    owned: [gold, silver, bronze, team],
    permanentBadges: [team],
    equipMax: 2,
  });
  backEnd.answer('forum:equip-badges', () => {
    backEnd.emit('forum:on-identity-changed', { ...ANN, badges: [team, gold, bronze] });
    return {};
  });
  showSettings();
  await press('Choose…');
  await press('Bronze');
  await press('Silver');
  const picked = screen.getByRole('button', { name: 'Gold' });
  fireEvent.dragEnd(picked);
  fireEvent.click(picked);
  await press('OK');
  await waitFor(() => expect(backEnd.sent('forum:equip-badges')).toEqual([{ badgeIds: [1, 3] }]));
  await waitFor(() =>
    expect(screen.getAllByRole('img').map((image) => image.title)).toEqual(['Team', 'Gold', 'Bronze']),
  );
});

test('a picture that failed is asked for anew when another badge or another revision comes', () => {
  const pictures = () =>
    screen
      .queryAllByRole<HTMLImageElement>('img')
      .map(({ src }) =>
        decodeURIComponent(src.replace('yorn-picture://localhost/badge/?', '')).replace(/[?&]v=.*/, ''),
      );
  const { rerender } = render(<BadgePicture address={gold.imageUrl} name="x" />);
  fireEvent.error(screen.getByRole('img'));
  expect(pictures()).toEqual(['http://f/1.svg']);
  rerender(<BadgePicture address={silver.imageUrl} name="x" />);
  expect(pictures()).toEqual(['http://f/2.png']);
  while (pictures().length > 0) fireEvent.error(screen.getByRole('img'));
  act(() => takeForumIdentity(ANN));
  expect(pictures()).toEqual(['http://f/2.png']);
});

test('logging out lets go of a forum identity that was the default', async () => {
  localStorage.setItem('orvane.settings.profiles.defaultId', 'forum-9');
  backEnd.answer('forum:logout', () => backEnd.emit('forum:on-identity-changed', null));
  showSettings();
  await press('Log out');
  await screen.findByLabelText('Username');
  expect(localStorage.getItem('orvane.settings.profiles.defaultId')).toBeNull();
});

test('a server nickname needs a name and a host, and an emptied port is the usual one', async () => {
  const item = { id: 5, nickname: 'clan', targetType: 'domain' as const, host: 'a.example', port: 1 };
  backEnd.answer('forum:get-identity', ANN);
  backEnd.answer('server-nicknames:list', { items: [item], max: 5, expiryDays: 30 });
  backEnd.answer('server-nicknames:update', { items: [], max: 5, expiryDays: 30 });
  act(() => takeForumIdentity(ANN));
  showInEnglish(<forumPage.View />);
  await press('Edit');
  await fillIn('Host', ' ');
  await press('Save');
  expect(screen.getByRole('alert').textContent).toBe('Nickname, host and port are required.');
  await fillIn('Host', 'b.example');
  await fillIn('Port', '');
  await press('Save');
  const { id, nickname, targetType } = item;
  await waitFor(() =>
    expect(backEnd.sent('server-nicknames:update')).toEqual([
      { id, nickname, targetType, host: 'b.example', port: 9987 },
    ]),
  );
});

test('a server nickname counts as made when only the list after it fails', async () => {
  backEnd.answer('forum:get-identity', ANN);
  backEnd.answer('server-nicknames:list', { items: [], max: 5, expiryDays: 30 });
  backEnd.answer('server-nicknames:create', null);
  act(() => takeForumIdentity(ANN));
  showInEnglish(<forumPage.View />);
  await fillIn('Nickname', 'clan');
  await fillIn('Host', 'a.example');
  backEnd.answer('server-nicknames:list', () => Promise.reject(new Error('no list')));
  await press('Create');
  expect((await screen.findByRole('alert')).textContent).toContain('no list');
  expect(screen.getByLabelText<HTMLInputElement>('Nickname').value).toBe('');
});
