import { act, createEvent, fireEvent, screen, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import { contactBook, findContact, upsertContact } from '../../services/contacts/contacts';
import { CONTACT_MUTED } from '../../store/told';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, settled } from '../../testing/server';
import { fillIn, press, showInEnglish } from '../../testing/views';
import { ConfirmHost } from '../../ui/confirm';
import ContactsWindow from './ContactsWindow';
import { listed, nameOf } from './order';

test('who is online comes first, then friends, others and the blocked', () => {
  for (const [id, status] of [
    ['a', 'blocked'],
    ['b', 'acquaintance'],
    ['c', 'friend'],
    ['d', 'blocked'],
  ] as const)
    upsertContact(id, { status, nickname: id });
  const ids = listed(contactBook().values(), 'all', '', new Set('d')).map(({ uniqueId }) => uniqueId);
  expect(ids).toEqual(['d', 'c', 'b', 'a']);
  expect(nameOf(upsertContact('0123456789abcdef', {}))).toBe('0123456789ab');
});

test('a client that is dropped becomes a contact, and muting it is told to the main window', async () => {
  answerAsServer();
  const mainWindow = new BroadcastChannel('orvane.windows');
  const told: unknown[] = [];
  mainWindow.onmessage = ({ data }) => data.topic === CONTACT_MUTED.name && told.push(data);
  showInEnglish([<ContactsWindow key={0} />, <ConfirmHost key={1} />]);
  await act(settled);
  const list = document.querySelector('.yorn-list')!;
  for (const nodeId of ['u-1', 'u-2']) {
    const drop = createEvent.drop(list);
    const dataTransfer = { types: ['application/x-orvane-client'], getData: () => JSON.stringify({ nodeId }) };
    fireEvent(list, Object.assign(drop, { dataTransfer }));
  }
  await waitFor(() => expect([...contactBook().keys()]).toEqual(['uid-Kim']));
  expect(findContact('uid-Kim')!.lastSeenServer).toBe('Home');
  await fillIn('Phonetic name', 'Kimm'); // changes nothing that somebody muted in the tree
  await press('Mute', 'switch');
  await press('Remove contact');
  await press('Remove');
  await waitFor(() => expect(findContact('uid-Kim')).toBeUndefined());
  await waitFor(() => expect(told).toMatchObject([true, false].map((muted) => ({ value: { muted } }))));
  mainWindow.close();
});

test('a letter goes to the server where somebody is, or was last seen, and the window names it', async () => {
  const server = (id: string, ...uniqueIds: string[]) => ({
    ...{ connectionId: id, visit: 7, label: `My ${id}`, name: id },
    uniqueIds,
  });
  backEnd.answer('connection:list-presence', [server('Front', 'both'), server('Back', 'both', 'back'), server('Last')]);
  for (const [uniqueId, lastSeenServer, presence, connectionId] of [
    ['both', 'Last', 'Online', 'Front'],
    ['back', 'Last', 'Online', 'Back'],
    ['gone', 'Last', 'Offline', 'Last'],
    ['lost', 'Closed', 'Offline', 'Front'],
  ] as const) {
    upsertContact(uniqueId, { nickname: uniqueId, lastSeenServer, lastSeenAt: 1 });
    const { unmount } = showInEnglish(<ContactsWindow />);
    await press(new RegExp(uniqueId), 'option');
    await screen.findByText(`An offline message is left on My ${connectionId}.`);
    expect(screen.getByText(new RegExp(`^${presence} · `))).toBeDefined();
    await press('Send offline message…');
    const params = { connectionId, mode: 'offlineMessageForm', name: uniqueId, uid: uniqueId };
    expect(backEnd.sent('app:open-dialog-window').at(-1)).toMatchObject({ connectionId, visit: 7, params });
    unmount();
  }
});

test('the contact that is shown stays while its new name moves it in the list', async () => {
  answerAsServer();
  for (const nickname of ['Ada', 'Bo']) upsertContact(`uid-${nickname}`, { nickname });
  showInEnglish(<ContactsWindow />);
  fireEvent.change(screen.getByPlaceholderText('Ada'), { target: { value: 'Zoe' } });
  await fillIn('Phonetic name', 'Zo-e');
  expect([...contactBook().values()].map(({ phoneticName }) => phoneticName)).toEqual(['Zo-e', '']);
});

test('who is blocked here is muted and ignored too', async () => {
  answerAsServer();
  upsertContact('uid-Ada', { nickname: 'Ada' });
  showInEnglish(<ContactsWindow />);
  await press('Blocked', 'radio');
  expect(findContact('uid-Ada')).toMatchObject({
    status: 'blocked',
    ignore: { mute: true, privateChat: true, poke: true },
  });
});
