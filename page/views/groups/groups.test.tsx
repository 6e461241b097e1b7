import { act, fireEvent, screen, waitFor } from '@testing-library/react';
import type { ComponentType } from 'react';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, client, homeTree, lateAnswer, settled } from '../../testing/server';
import { fillIn, press, showWindow } from '../../testing/views';
import GroupAssignmentWindow from './GroupAssignmentWindow';
import GroupCreateWindow from './GroupCreateWindow';
import GroupRenameWindow from './GroupRenameWindow';

const groupOf = (id: number, type: number) => ({
  id,
  name: `Group ${id}`,
  type,
  iconId: 0,
  sortId: 0,
  savedb: true,
  nameMode: 0,
});
const templates = [groupOf(101, 0), groupOf(102, 2)];
const groups = [...templates, ...Array.from({ length: 90 }, (_, at) => groupOf(at + 1, 1))];

beforeEach(() => {
  answerAsServer();
  backEnd.answer('permissions:list-groups', groups);
});

async function open(View: ComponentType, query: string) {
  location.hash = `window?connectionId=a&${query}`;
  onTestFinished(() => void (location.hash = ''));
  showWindow(<View />);
  await act(settled);
}

test('a new channel group may begin with the permissions of another one', async () => {
  await open(GroupCreateWindow, 'target=channel');
  await press('Create');
  await screen.findByText('Please enter a name.');
  await fillIn('Name', ' Crew ');
  await press('Create');
  await waitFor(() => expect(backEnd.windowOperations).toEqual(['close']));
  fireEvent.change(screen.getByLabelText('Permissions from'), { target: { value: '7' } });
  await press('Template', 'radio');
  await fillIn('Name', 'Crew');
  await press('Create');
  const asked = { target: 'channel', name: 'Crew', connectionId: 'a' };
  await waitFor(() =>
    expect(backEnd.sent('permissions:create-group')).toEqual([
      { ...asked, type: 1 },
      { ...asked, type: 0, templateGroupId: 7, seen: 'Group 7' },
    ]),
  );
});

test('a group without an id is not renamed', async () => {
  await open(GroupRenameWindow, 'name=Crew');
  await press('Rename');
  await screen.findByText('Group ID missing.');
  expect(backEnd.sent('permissions:rename-group')).toEqual([]);
});

test('memberships are asked for one after another, also those of the last groups', async () => {
  let atOnce = 0;
  const found = lateAnswer();
  backEnd.answer('permissions:resolve-client-database-id', found.ask);
  backEnd.answer('permissions:list-group-clients', async ({ groupId }) => {
    expect(++atOnce).toBe(1);
    await Promise.resolve();
    atOnce--;
    if (groupId === 2) throw Object.assign(new Error('not told'), { id: 2568 });
    return groupId === 90 ? [{ clientDatabaseId: 42 }] : [];
  });
  await open(GroupAssignmentWindow, 'clientId=7&nickname=Kim');
  expect(screen.queryByText(/In 0 of 90/)).toBeNull();
  await act(async () => found.give(42));
  await screen.findByText(/In 1 of 90 groups/);
  screen.getByText('not told');
  expect(screen.getByLabelText<HTMLInputElement>('Group 2').disabled).toBe(true);
  backEnd.answer('permissions:remove-group-client', () => Promise.reject(new Error('refused')));
  fireEvent.click(screen.getByLabelText('Group 90'));
  await screen.findByText('refused');
  expect(screen.getByLabelText<HTMLInputElement>('Group 90').checked).toBe(true);
  // Another administrator was quicker.
  backEnd.answer('permissions:list-group-clients', []);
  fireEvent.click(screen.getByLabelText('Group 90'));
  await waitFor(() => expect(screen.getByLabelText<HTMLInputElement>('Group 90').checked).toBe(false));
  expect(screen.queryByText('refused')).toBeNull();
  fireEvent.click(screen.getByLabelText('Group 1'));
  await screen.findByText(/In 1 of 90 groups/);
  expect(backEnd.sent('permissions:add-group-client')).toEqual([
    { groupId: 1, clientDatabaseId: 42, connectionId: 'a' },
  ]);
});

test('a silent server is waited for once, not with every group', async () => {
  backEnd.answer('permissions:list-group-clients', () => Promise.reject(new Error('no answer')));
  await open(GroupAssignmentWindow, 'clientDatabaseId=42');
  await screen.findByText('no answer');
  expect(backEnd.sent('permissions:list-group-clients')).toHaveLength(1);
  backEnd.answer('permissions:list-group-clients', [{ clientDatabaseId: 42 }]);
  await press('Refresh');
  await screen.findByText(/In 90 of 90 groups/);
});

test('who may not see the members of groups is refused once', async () => {
  backEnd.answer('permissions:list-group-clients', () =>
    Promise.reject(Object.assign(new Error('not allowed'), { id: 2568 })),
  );
  await open(GroupAssignmentWindow, 'clientDatabaseId=42');
  await screen.findByText('not allowed');
  expect(backEnd.sent('permissions:list-group-clients')).toHaveLength(1);
});

test('the groups of somebody in view are known without a question', async () => {
  const jo = client(7, 'Jo');
  jo.meta!.serverGroups = ['3', '9'];
  backEnd.answer('connection:get-tree', homeTree(jo));
  backEnd.answer('permissions:resolve-client-database-id', 42);
  await open(GroupAssignmentWindow, 'clientId=7&nickname=Kim');
  await screen.findByText(/In 2 of 90 groups/);
  expect(backEnd.sent('permissions:list-group-clients')).toEqual([]);
});

test('a server that wants to be left alone is asked no further, and what is known stays', async () => {
  backEnd.answer('permissions:list-group-clients', ({ groupId }) =>
    groupId < 21 ? [{ clientDatabaseId: 42 }] : Promise.reject(Object.assign(new Error('too quick'), { id: 524 })),
  );
  await open(GroupAssignmentWindow, 'clientDatabaseId=42');
  await screen.findByText('too quick');
  await screen.findByText(/In 20 of 90 groups/);
  expect(backEnd.sent('permissions:list-group-clients')).toHaveLength(21);
});
