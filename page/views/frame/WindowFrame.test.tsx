import { act, screen } from '@testing-library/react';
import { expect, onTestFinished, test } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, settled, tabs } from '../../testing/server';
import { showInEnglish } from '../../testing/views';
import { routeOf } from '../../window/route';
import { viewOf } from '../routes';
import { WindowFrame } from './WindowFrame';

test.each([
  ['dialog/admin-tool?mode=tempPasswords', 'Temporary server passwords — a', 'Temporary server passwords — b'],
  ['dialog/client-db?connectionId=a', 'All clients — a', 'All clients — a'],
  ['dialog/contacts', 'Contacts', 'Contacts'],
  ['settings', 'Settings', 'Settings'],
])('%s names the server that its actions go to, and no other', async (hash, before, after) => {
  answerAsServer();
  location.hash = hash;
  await settled();
  onTestFinished(() => void (location.hash = ''));
  const View = await viewOf(routeOf());
  showInEnglish(
    <WindowFrame>
      <View />
    </WindowFrame>,
  );
  await screen.findByRole('heading', { name: before, level: 1 });
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('b')));
  expect(screen.getByRole('heading', { level: 1 }).textContent).toBe(after);
});
