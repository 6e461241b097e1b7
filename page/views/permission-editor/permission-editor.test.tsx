import { act, fireEvent, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { closeWindow } from '../../bridge';
import type { PermissionChapter } from '../../contract';
import { GROUP_IN_MAKING } from '../../store/told';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, client, homeTree, lateAnswer, settled } from '../../testing/server';
import { fillIn, press, showInEnglish } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import PermissionEditor from './PermissionEditor';
import { type EditorTab, isUseless } from './subjects';
import { type Change, changed } from './values';

const group = (id: number, name: string, type = 1) => ({
  id,
  name,
  type,
  iconId: 0,
  sortId: id,
  savedb: true,
  nameMode: 0,
});
const permission = (id: number, name: string) => ({ id, name, description: `About ${name}` });
const chapter = (id: string, names: string[], children: PermissionChapter[] = []): PermissionChapter => ({
  id,
  name: `Chapter ${id}`,
  permissions: names.map((name, at) => permission(at, name)),
  children,
});
const entry = { value: 5, negated: false, skip: false };

beforeEach(() => {
  localStorage.clear();
  answerAsServer();
  const groups = [chapter('one', ['b_icon_manage', 'i_client_poke_power'], [chapter('two', ['i_channel_join_power'])])];
  const permissions = ['b_icon_manage', 'i_client_poke_power', 'i_channel_join_power'].map((name) =>
    permission(1, name),
  );
  backEnd.answer('permissions:get-catalog', { groups, permissions });
  backEnd.answer('permissions:list-groups', [group(6, 'Admins'), group(8, 'Guests')]);
  backEnd.answer('permissions:list-values', ({ groupId }) =>
    groupId === 6 ? [{ name: 'i_client_poke_power', ...entry, granted: 75 }] : [],
  );
});

async function open(query = '') {
  location.hash = `permission-editor?connectionId=a${query}`;
  onTestFinished(() => void (location.hash = ''));
  showInEnglish([<PermissionEditor key={0} />, <ConfirmHost key={1} />]);
  await act(settled);
}
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name);

async function leave(name: string, text: string) {
  fireEvent.change(field(name), { target: { value: text } });
  fireEvent.blur(field(name));
  await act(settled);
}

test('a change shows at once and goes to the group that is shown', async () => {
  await open('&groupId=8');
  const answer = lateAnswer();
  backEnd.answer('permissions:set-value', answer.ask);
  await leave('i_client_poke_power: Value', '-3');
  const { value, readOnly } = field('i_client_poke_power: Value');
  expect([value, readOnly]).toEqual(['-3', true]);
  // Whoever went on with Tab stays there.
  expect(field('i_client_poke_power: Grant').disabled).toBe(false);
  await act(async () => answer.give(null));
  for (const noNumber of ['abc', '1.000']) {
    await leave('i_client_poke_power: Value', noNumber);
    expect(field('i_client_poke_power: Value').value).toBe('-3');
  }
  fireEvent.click(field('b_icon_manage: Value'));
  await act(settled);
  const [subject, mode] = [{ kind: 'server-group', groupId: 8 }, 'value'];
  const flags = { negated: false, skip: false };
  expect(backEnd.sent('permissions:set-value')).toEqual([
    { subject, name: 'i_client_poke_power', mode, value: -3, ...flags, connectionId: 'a' },
    { subject, name: 'b_icon_manage', mode, value: 1, ...flags, connectionId: 'a' },
  ]);
});

test('a switch that is set to off can be taken away without turning it on first', async () => {
  backEnd.answer('permissions:list-values', [{ name: 'b_icon_manage', value: 0, negated: false, skip: false }]);
  await open('&groupId=8');
  await press('b_icon_manage: Remove');
  await act(settled);
  expect(backEnd.sent('permissions:set-value')).toEqual([]);
  expect(backEnd.sent('permissions:remove-value')).toMatchObject([{ name: 'b_icon_manage', mode: 'value' }]);
  expect(screen.queryByRole('button', { name: 'b_icon_manage: Remove' })).toBeNull();
});

test('opened again on the same client, it leads back to them', async () => {
  backEnd.answer('permissions:resolve-client-database-id', { clientDatabaseId: 102 });
  backEnd.answer('connection:get-client-db-info', { clientDatabaseId: 102, nickname: 'Sam' });
  await open('&tab=client&clientId=5');
  await press('Channel groups', 'tab');
  await act(async () => void window.dispatchEvent(new HashChangeEvent('hashchange')));
  await screen.findByText(/^Sam.*Client #102 in the database$/);
  expect(screen.getByRole('tab', { selected: true }).textContent).toBe('Client');
});

test('a copy asks first and goes to nobody but the group that was chosen, and after a deletion comes a neighbour', async () => {
  const groups = [group(6, 'Admins'), group(7, 'Query', 2), group(8, 'Friends'), group(9, 'Guests')];
  backEnd.answer('permissions:list-groups', () => [...groups]);
  backEnd.answer('permissions:copy-values', null);
  backEnd.answer('permissions:delete-group', () => {
    groups.pop();
    backEnd.emit('permissions:on-groups-changed', { connectionId: 'a', target: 'server', reason: 'delete' });
  });
  await open('&groupId=9');
  await press('Copy the permissions to another group');
  await press('Copy');
  await userEvent.selectOptions(screen.getByRole('combobox'), 'Friends (#8)');
  await press('Copy');
  await screen.findByText(/^All permissions of the group “Friends” are replaced by those of “Guests”/);
  expect(backEnd.sent('permissions:copy-values')).toEqual([]);
  await press('Replace');
  expect(backEnd.sent('permissions:copy-values')).toMatchObject([
    { sourceGroupId: 9, sourceSeen: 'Guests', targetGroupId: 8, seen: 'Friends' },
  ]);
  await press('Delete the group');
  await press('Delete');
  await act(settled);
  expect(screen.getAllByRole('row', { selected: true }).map((row) => row.textContent)).toEqual(['Friends8']);
});

test('members that another administrator adds show at once', async () => {
  const sam = client(3, 'Sam');
  const treeWith = (serverGroups: string[]) => homeTree({ ...sam, meta: { ...sam.meta, serverGroups } });
  backEnd.answer('connection:get-tree', treeWith([]));
  backEnd.answer('permissions:list-group-clients', []);
  await open('&groupId=8');
  await press('Members');
  await screen.findByText('0 members');
  backEnd.answer('permissions:list-group-clients', [{ clientDatabaseId: 3, nickname: 'Sam' }]);
  await act(async () => backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree: treeWith(['8']) }));
  await screen.findByText('1 member');
});

test('a member is removed once the question that names them is answered', async () => {
  let members = [3, 4].map((clientDatabaseId) => ({ clientDatabaseId }));
  backEnd.answer('permissions:list-group-clients', () => members);
  backEnd.answer('permissions:remove-group-client', () => void (members = members.slice(1)));
  await open('&groupId=8');
  await press('Members');
  await userEvent.click((await screen.findAllByRole('button', { name: 'Remove from the group' }))[0]);
  expect(backEnd.sent('permissions:remove-group-client')).toEqual([]);
  expect(screen.getByRole('alertdialog').textContent).toContain('Client #3');
  await press('Remove');
  await act(settled);
  expect(backEnd.sent('permissions:remove-group-client')).toMatchObject([{ clientDatabaseId: 3 }]);
});

test("a flag that is set leaves another administrator's new value as it is", async () => {
  await open();
  backEnd.answer('permissions:list-values', [{ name: 'i_client_poke_power', ...entry, value: 9, granted: 75 }]);
  fireEvent.click(field('i_client_poke_power: Skip'));
  await waitFor(() =>
    expect(backEnd.sent('permissions:set-value')).toMatchObject([{ value: 9, negated: false, skip: true }]),
  );
  await waitFor(() => expect(field('i_client_poke_power: Value').value).toBe('9'));
});

test('a flag sets nothing that another administrator has taken away, and says so', async () => {
  await open();
  backEnd.answer('permissions:list-values', []);
  fireEvent.click(field('i_client_poke_power: Skip'));
  await screen.findByText('“i_client_poke_power” has been taken away meanwhile, so nothing was changed');
  expect([backEnd.sent('permissions:set-value'), field('i_client_poke_power: Value').value]).toEqual([[], '']);
});

test('a value that was typed last is sent before its window closes', async () => {
  await open();
  const server = lateAnswer();
  backEnd.answer('permissions:set-value', server.ask);
  const input = field('i_client_poke_power: Value');
  input.focus();
  fireEvent.change(input, { target: { value: '71' } });
  const closed = vi.spyOn(window.yornShell!, 'close');
  const closing = closeWindow();
  await waitFor(() => expect(backEnd.sent('permissions:set-value')).toMatchObject([{ value: 71 }]));
  expect(closed).not.toHaveBeenCalled();
  await act(async () => server.give(null));
  await closing;
  expect(closed).toHaveBeenCalledOnce();
});

test('a double click on a switch takes one right, though the next row moves up', async () => {
  backEnd.answer('permissions:list-values', [{ name: 'b_icon_manage', ...entry, value: 1 }]);
  await open();
  const click = (detail: number) => fireEvent.click(field('b_icon_manage: Value'), { detail });
  click(1);
  click(2);
  await act(settled);
  expect([field('b_icon_manage: Value').checked, backEnd.sent('permissions:set-value')]).toEqual([false, []]);
});

test('a refused change is taken back, and says why', async () => {
  backEnd.answer('permissions:remove-value', () => Promise.reject(new Error('insufficient client permissions')));
  await open();
  await leave('i_client_poke_power: Grant', '');
  await screen.findByText('insufficient client permissions');
  await waitFor(() => expect(field('i_client_poke_power: Grant').value).toBe('75'));
});

test('whoever goes on with Tab stays there while the values are loaded anew, and what he changes stays too', async () => {
  await open();
  backEnd.answer('permissions:remove-value', null);
  backEnd.answer('permissions:set-value', null);
  const slow = lateAnswer();
  backEnd.answer('permissions:list-values', slow.ask);
  await leave('i_client_poke_power: Value', '');
  expect(field('i_channel_join_power: Value').disabled).toBe(false);
  const after = [{ name: 'i_channel_join_power', ...entry, value: 9 }];
  backEnd.answer('permissions:list-values', after);
  await leave('i_channel_join_power: Value', '9');
  await act(async () => slow.give([]));
  await waitFor(() => expect(field('i_channel_join_power: Value').value).toBe('9'));
});

test('of two groups chosen one after the other, only the last one shows its values', async () => {
  await open();
  const slow = lateAnswer();
  backEnd.answer('permissions:list-values', ({ groupId }) =>
    groupId === 8 ? slow.ask() : [{ name: 'b_icon_manage', ...entry }],
  );
  fireEvent.click(screen.getByText('Guests'));
  fireEvent.click(screen.getByText('Admins'));
  await act(async () => slow.give([{ name: 'i_channel_join_power', ...entry }]));
  expect([field('b_icon_manage: Value').checked, field('i_channel_join_power: Value').value]).toEqual([true, '']);
});

test('chapters show what matches the search, and fold', async () => {
  await open();
  const rows = () => [...document.querySelectorAll('.permission-name')].map((name) => name.firstChild!.textContent);
  expect(rows()).toEqual(['b_icon_manage', 'i_client_poke_power', 'i_channel_join_power']);
  await press(/Chapter two/);
  expect(rows()).toHaveLength(2);
  await fillIn('Search permissions', 'about i_cl');
  expect(rows()).toEqual(['i_client_poke_power']);
  await fillIn('Search permissions', 'nothing');
  await press('Show all again');
  expect(rows()).toHaveLength(2);
});

test('a new group is chosen, but not one of another server, nor while something is typed for the one shown', async () => {
  await open();
  const tell = (connectionId: string, groupId: number) =>
    act(async () =>
      backEnd.emit('permissions:on-groups-changed', { connectionId, target: 'server', reason: 'create', groupId }),
    );
  const chosen = () => within(screen.getByRole('row', { selected: true })).queryByText('Guests') !== null;
  await tell('b', 8);
  expect(chosen()).toBe(false);
  screen.getByLabelText('Search permissions').focus();
  await tell('a', 8);
  expect(chosen()).toBe(false);
  (document.activeElement as HTMLElement).blur();
  await tell('a', 8);
  expect(chosen()).toBe(true);
});

test('while a new group is being made on its server, nothing can be changed for the one that is shown', async () => {
  await open();
  const createWindow = new BroadcastChannel('orvane.windows');
  onTestFinished(() => createWindow.close());
  const isClosed = () => field('b_icon_manage: Value').matches(':disabled');
  const tell = (value: string | null) => createWindow.postMessage({ topic: GROUP_IN_MAKING.name, value });
  tell('b');
  tell('a');
  await waitFor(() => expect(isClosed()).toBe(true));
  tell(null);
  await waitFor(() => expect(isClosed()).toBe(false));
});

test('who has turned to another group while one was being renamed goes on there', async () => {
  await open('&groupId=6');
  await press('Rename the group');
  fireEvent.click(screen.getByText('Guests'));
  const renamed = { connectionId: 'a', target: 'server', reason: 'rename', groupId: 6 } as const;
  await act(async () => backEnd.emit('permissions:on-groups-changed', renamed));
  within(screen.getByRole('row', { selected: true })).getByText('Guests');
});

test('what another administrator does to the groups never leads to the permissions of another one', async () => {
  await open();
  const shows = async (groups: ReturnType<typeof group>[], reason: string) => {
    backEnd.answer('permissions:list-groups', groups);
    const change = { connectionId: 'a', target: 'server', reason } as const;
    await act(async () => backEnd.emit('permissions:on-groups-changed', change));
    await act(settled);
  };
  // At first the editor shows the first one.
  await shows([group(8, 'Guests'), group(6, 'Admins')], 'update');
  screen.getByText(/^Group #6/);
  backEnd.answer('permissions:list-values', () => Promise.reject(new Error('no such group')));
  await shows([group(8, 'Guests')], 'update');
  await screen.findByText('no such group');
  expect(screen.queryByLabelText('b_icon_manage: Value')).toBeNull();
  fireEvent.click(screen.getByText('Guests'));
  await act(settled);
  expect(backEnd.sent('permissions:list-values').at(-1)).toMatchObject({ groupId: 8 });
});

test('a client is found by the id that it has on the server', async () => {
  backEnd.answer('permissions:resolve-client-database-id', { clientDatabaseId: 42 });
  await open('&tab=client&clientId=7');
  expect(backEnd.sent('permissions:list-values')).toEqual([
    { kind: 'client', clientDatabaseId: 42, connectionId: 'a' },
  ]);
});

test.each<[EditorTab, string, boolean]>([
  ['groups-server', 'b_channel_group_inheritance_end', true],
  ['groups-channel', 'b_virtualserver_modify_name', true],
  ['groups-channel', 'b_virtualserver_channel_permission_list', false],
  ['channel', 'i_channel_needed_join_power', false],
  ['channel', 'i_channel_join_power', true],
  ['client', 'b_serverinstance_help_view', false],
])('on "%s", %s is left out: %s', (tab, name, left) => expect(isUseless(tab, name)).toBe(left));

const name = 'i_x';
const whole = { name, value: 5, negated: true, skip: false, granted: 75 };
test.each<[string, typeof whole | undefined, Omit<Change, 'name'>, object | undefined]>([
  ['without its value, the grant stays', whole, { mode: 'value', value: null }, { ...whole, value: 0, negated: false }],
  ['without either, nothing stays', { ...whole, granted: undefined! }, { mode: 'value', value: null }, undefined],
  ['a flag keeps the value', whole, { mode: 'value', skip: true }, { ...whole, skip: true }],
  [
    'a first grant has no value',
    undefined,
    { mode: 'grant', value: 9 },
    { name, value: 0, negated: false, skip: false, granted: 9 },
  ],
])('%s', (_, before, change, after) => expect(changed(before, { name, ...change })).toEqual(after));
