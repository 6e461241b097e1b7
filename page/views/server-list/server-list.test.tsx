import { act, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { useMainStore } from '../../store';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, settled, tabs } from '../../testing/server';
import { press, showInEnglish, withIdentities } from '../../testing/views';
import { TextPromptHost } from '../window/TextPromptHost';
import { addressOf, ANY_SERVER, fillOf, monogramOf, passes } from './filter';
import ServerListWindow from './ServerListWindow';

const server = (name: string, online: number, max: number, has_password = false) => {
  return {
    name,
    ip: name,
    port: 1,
    clients_online: online,
    max_clients: max,
    has_password,
    can_create_channels: false,
  };
};

test.each([
  [server('a', 0, 0), {}, true],
  [server('a', 32, 32), {}, false],
  [server('a', 32, 32), { hideFull: false }, true],
  [server('a', 0, 9), { hideEmpty: true }, false],
  [server('Ab', 1, 9), { nameQuery: ' a', nameMatch: 'equals' as const }, false],
  [server('a', 1, 9, true), { passwordOnly: false }, false],
  [server('a', 5, 9), { usersEnabled: true, usersMax: 4 }, false],
])('%j with %j passes: %s', (one, change, expected) =>
  expect(passes(one, { ...ANY_SERVER, ...change })).toBe(expected),
);

test('a server without slots is empty, and a name without letters is "?"', () =>
  expect([fillOf(server('a', 5, 0)), monogramOf('!! é'), monogramOf('--')]).toEqual([0, 'É', '?']));

test('an IPv6 address is set apart from its port', () =>
  expect(['::1', '[::1]', 'a.example'].map((ip) => addressOf({ ...server('a', 0, 0), ip }))).toEqual([
    '[::1]:1',
    '[::1]:1',
    'a.example:1',
  ]));

test('a server with a password is entered with it, or not at all', async () => {
  useMainStore.setState(useMainStore.getInitialState(), true);
  answerAsServer();
  withIdentities('Ada');
  backEnd.answer('weblist:list-servers', { servers: [server('small', 1, 9), server('home', 2, 9, true)] });
  showInEnglish([<ServerListWindow key={0} />, <TextPromptHost key={1} />]);
  await userEvent.dblClick(await screen.findByText('home'));
  await press('Cancel');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(backEnd.sent('connection:connect')).toEqual([]);
  await press('Connect');
  await userEvent.type(await screen.findByLabelText('Password for home:'), 'secret{Enter}');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  expect(backEnd.sent('connection:connect')).toMatchObject([
    { address: 'home:1', nickname: 'Ada', password: 'secret', identityId: 'id-0', newTab: false },
  ]);
});

test('nobody is entered while another window connects, and the buttons say so', async () => {
  useMainStore.setState(useMainStore.getInitialState(), true);
  backEnd.answer('connection:list', tabs('a', ['a'], 'connecting'));
  backEnd.answer('connection:get-state', 'connecting');
  backEnd.answer('weblist:list-servers', { servers: [server('home', 2, 9)] });
  showInEnglish(<ServerListWindow />);
  await act(settled);
  await userEvent.dblClick(await screen.findByText('home'));
  const button = () => screen.getByRole<HTMLButtonElement>('button', { name: /^Connect/ });
  expect([button().textContent, button().disabled]).toEqual(['Connecting…', true]);
  expect(backEnd.sent('connection:connect')).toEqual([]);
  await act(async () => backEnd.emit('connection:on-state-changed', { connectionId: 'a', state: 'connected' }));
  expect([button().textContent, button().disabled]).toEqual(['Connect', false]);
});
