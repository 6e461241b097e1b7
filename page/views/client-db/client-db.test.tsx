import { act, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, lateAnswer, settled } from '../../testing/server';
import { press, showInEnglish } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import ClientDbWindow from './ClientDbWindow';

const row = (clientDatabaseId: number, nickname: string, uniqueId = '') => ({
  clientDatabaseId,
  nickname,
  uniqueId,
  created: 1,
  lastConnected: clientDatabaseId,
  totalConnections: 1,
});

beforeEach(answerAsServer);

test('a late list does not replace what was searched, and a name is banned as it is written', async () => {
  const list = lateAnswer();
  backEnd.answer('connection:list-client-db', list.ask);
  backEnd.answer('connection:find-client-db', [row(7, 'A.l'), row(7, 'A.l')]);
  showInEnglish(<ClientDbWindow />);
  await act(settled);
  await userEvent.type(screen.getByRole('searchbox'), ' a {Enter}');
  await screen.findByText('1 results for “a”');
  expect(backEnd.sent('connection:find-client-db')).toMatchObject([{ pattern: '%a%', byUniqueId: false }]);
  await act(async () => list.give([row(1, 'Late')]));
  expect(screen.queryByText('Late')).toBeNull();

  await userEvent.click(screen.getByText('A.l'));
  await press('Add ban');
  await act(settled);
  expect(backEnd.sent('connection:add-ban')).toEqual([
    { name: '^A\\.l$', reason: '', durationSeconds: 0, connectionId: 'a' },
  ]);
  expect(backEnd.sent('app:open-dialog-window')).toEqual([{ view: 'ban-list', params: {} }]);
});

test('nobody bans themselves without being asked', async () => {
  backEnd.answer('connection:list-client-db', [row(1, 'Me', 'uid-Me')]);
  showInEnglish([<ClientDbWindow key={0} />, <ConfirmHost key={1} />]);
  await userEvent.click(await screen.findByText('Me'));
  await press('Add ban');
  await screen.findByText(/your own entry/);
  expect(backEnd.sent('connection:add-ban')).toEqual([]);
});
