import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { createElement } from 'react';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { answerInPage } from '../bridge';
import type { TreeNode } from '../contract';
import type { MenuItem } from '../contract/context-menu';
import { I18nProvider } from '../i18n';
import { deferred } from '../lib/deferred';
import { mainStore, useMainStore } from '../store';
import { here } from '../store/access';
import { backEnd } from '../testing/backEnd';
import { settled, tabs } from '../testing/server';
import { ConfirmHost } from '../ui/confirm';
import { useShownPrompt } from '../window/prompt';
import { handleContextAction } from './actions';
import { isAllowed } from './permissions';
import { nodeOfClientLink, showClientLinkMenu, showTreeMenu } from './tree-menus';

const client = (clid: number, name: string, flags: string[] = []): TreeNode => ({
  id: `u-${clid}`,
  type: 'user',
  name,
  parentId: 'ch-1',
  flags,
  meta: { clid, uid: `uid-${name}`, serverGroups: ['6'] },
});
const ADA = { clientId: 2, clientUniqueId: 'uid-Ada', nickname: 'Ada' };
const [me, ada] = [client(1, 'Me', ['self']), client(2, 'Ada')];
const lobby: TreeNode = { id: 'ch-1', type: 'channel', name: 'Lobby', parentId: 'server-root', children: [me, ada] };
const tree: TreeNode[] = [{ id: 'server-root', type: 'server', name: 'S', parentId: null, children: [lobby] }];

const flat = (items: MenuItem[] = []): MenuItem[] => items.flatMap((item) => [item, ...flat(item.submenu)]);
let shown: Record<string, MenuItem>;
const read = (items: MenuItem[]) => (shown = Object.fromEntries(flat(items).map((item) => [item.id, item])));

function userChooses(choose: () => string | null) {
  answerInPage('context-menu:show', async ({ items }) => {
    read(items);
    return choose();
  });
}

beforeEach(() => {
  useMainStore.setState({
    ...useMainStore.getInitialState(),
    tree,
    connectionState: 'connected',
    activeConnectionId: 'a',
  });
  userChooses(() => null);
});

test.each([
  [false, {}, 'user.poke', true],
  [true, {}, 'user.poke', false],
  [true, { i_client_poke_power: -1 }, 'user.poke', true],
  [true, { i_client_poke_power: 0 }, 'user.poke', false],
  [true, { b_channel_modify_topic: 1 }, 'channel.edit', true],
  [true, {}, 'channel.join', true],
])('known %s, %o: %s is allowed: %s', (known, values, id, allowed) => {
  expect(isAllowed({ known, values }, id)).toBe(allowed);
});

test("a client's menu has the groups and channels, and oneself can't be kicked", async () => {
  backEnd.answer('permissions:list-groups', [
    { id: 3, name: 'Admin', iconId: 0, type: 0 },
    { id: 6, name: 'Admin', iconId: -2, type: 1 },
  ]);
  await showTreeMenu(ada, 0, 0);
  expect(shown['user.serverGroup.toggle.3']).toBeUndefined();
  expect(shown['user.serverGroup.toggle.6']).toMatchObject({ label: '✓ Admin', iconId: 2 ** 32 - 2, enabled: true });
  expect(shown['user.moveTo.ch-1'].label).toBe('Lobby');
  expect(Object.values(shown).filter(({ label }) => label?.startsWith('context.'))).toEqual([]);

  useMainStore.setState({ selectedNodeIds: [me.id, ada.id] });
  await showTreeMenu(ada, 0, 0);
  expect(shown['user.move'].label).toContain('2');

  useMainStore.setState({ connectionState: 'reconnecting' });
  await showTreeMenu(me, 0, 0);
  expect(shown['user.kickServer']).toBeUndefined();
  expect([shown['user.changeNickname'].enabled, shown['user.copyNickname'].enabled]).toEqual([false, true]);
});

test('a menu opens whatever a slow server still has to tell, and takes it when it comes', async () => {
  const groups = deferred<object[]>();
  backEnd.answer('permissions:list-groups', () => groups.promise);
  const bans = deferred<object[]>();
  backEnd.answer('connection:list-bans', () => bans.promise);
  answerInPage('context-menu:show', async ({ items, follow }) => {
    expect(read(items)['user.serverGroup.toggle.6']).toBeUndefined();
    groups.resolve([{ id: 6, name: 'Admin', iconId: 0, type: 1 }]);
    await new Promise<void>((told) => follow!((now) => (read(now), told())));
    return null;
  });
  await showTreeMenu(ada, 0, 0);
  expect(shown['user.serverGroup.toggle.6'].enabled).toBe(true);
  const places: string[][] = [];
  answerInPage('context-menu:show', async ({ items, follow }) => {
    places.push(Object.keys(read(items)));
    bans.resolve([]);
    await new Promise<void>((told) => follow!((now) => (places.push(Object.keys(read(now))), told())));
    return null;
  });
  await showClientLinkMenu({ clid: 9, uid: 'uid-Gone', name: 'Gone' }, undefined, 0, 0);
  expect(shown['user.unban'].enabled).toBe(false);
  expect(places[1]).toEqual(places[0]); // or "Ban" would lie where "Unban" was
});

test('what is chosen happens, unless who was clicked has left meanwhile', async () => {
  userChooses(() => 'user.moveTo.ch-1');
  await showTreeMenu(ada, 0, 0);
  const newcomer = client(2, 'Newcomer');
  const later = [{ ...tree[0], children: [{ ...lobby, children: [me, newcomer] }] }];
  userChooses(() => (useMainStore.setState({ tree: later }), 'user.moveTo.ch-1'));
  await showTreeMenu(ada, 0, 0);
  expect(backEnd.sent('connection:move-client')).toEqual([{ ...ADA, channelId: 'ch-1', connectionId: 'a' }]);
});

test('bans that name nobody may still hold after somebody is unbanned, and that is said', async () => {
  backEnd.answer('connection:list-bans', [
    { banId: 4, uid: 'uid-Ada', created: 1 },
    { banId: 5, ip: '192.0.2.1' },
    { banId: 6, uid: 'uid-Kim', ip: '192.0.2.2' },
  ]);
  await handleContextAction('user.unban', ada, here());
  expect(backEnd.sent('connection:delete-ban')).toEqual([{ banId: 4, created: 1, connectionId: 'a' }]);
  expect(mainStore().eventLog[0].text).toMatch(/\(1\).* Ada /);
});

test('a link to somebody who left never bans the one who has that id now', async () => {
  expect(nodeOfClientLink({ clid: 9, uid: '', name: 'ada' })).toBe(ada);
  backEnd.answer('connection:list-bans', [{ banId: 4, uid: 'uid-Gone' }]);
  userChooses(() => 'user.ban');
  await showClientLinkMenu({ clid: 2, uid: 'uid-Gone', name: 'Gone' }, undefined, 0, 0);
  expect(shown['user.unban']).toBeDefined();
  expect(mainStore().banRequest).toEqual({ clientUniqueId: 'uid-Gone', nickname: 'Gone', at: { connectionId: 'a' } });
});

test('a name from another server leads there, and nothing is done to them on the one in front', async () => {
  const elsewhere = { connectionId: 'b', visit: 7 };
  useMainStore.setState(tabs('a', ['a', 'b'], 'connected', 7));
  userChooses(() => 'go');
  await showClientLinkMenu({ clid: 2, uid: 'uid-Ada', name: 'Ada' }, elsewhere, 0, 0);
  expect(Object.keys(shown)).toEqual(['go', 'copyUid']);
  expect(backEnd.sent('connection:set-active')).toEqual([{ connectionId: 'b' }]);
  userChooses(() => null);
  await showClientLinkMenu({ clid: 2, uid: 'uid-Ada', name: 'Ada' }, { ...elsewhere, visit: 6 }, 0, 0);
  expect(Object.keys(shown)).toEqual(['copyUid']); // that server was left
});

test('of somebody whom only a text names, there is nothing but a unique id to copy', async () => {
  userChooses(() => null);
  await showClientLinkMenu({ uid: 'uid-Gone', name: '' }, undefined, 0, 0);
  expect(Object.keys(shown)).toEqual(['account.copyUid']);
  expect(nodeOfClientLink({ uid: 'uid-Ada', name: '' })).toBe(ada);
});

test('in a window without the tree, a link leads to the same menu, and its dialogs open in the main window', async () => {
  location.hash = '#poke-received';
  onTestFinished(() => void (location.hash = ''));
  const mainWindow = new BroadcastChannel('orvane.windows');
  onTestFinished(() => mainWindow.close());
  const told = new Promise((take) => (mainWindow.onmessage = ({ data }) => take(data.value)));
  useMainStore.setState({ tree: [] });
  backEnd.answer('connection:get-tree', tree);
  userChooses(() => 'user.poke');
  await showClientLinkMenu({ clid: 2, uid: 'uid-Ada', name: 'Ada' }, undefined, 0, 0);
  expect(await told).toEqual({ pokeSendTarget: { ...ADA, at: { connectionId: 'a' } } });
  expect(mainStore().pokeSendTarget).toBeNull();
});

test('what is done after a prompt names who was clicked, whoever has the number by then', async () => {
  backEnd.answer('connection:get-user-info', { uniqueId: 'uid-Ada', description: 'old' });
  const done = handleContextAction('user.description', ada, here());
  await settled();
  const { send, answer } = useShownPrompt.getState().shown!;
  await send!('new', {});
  answer('new');
  await done;
  expect(backEnd.sent('connection:edit-client-description')).toEqual([
    { ...ADA, description: 'new', connectionId: 'a' },
  ]);
});

test("another administrator's description of somebody is replaced only when that is wanted", async () => {
  backEnd.answer('connection:get-user-info', { uniqueId: 'uid-Ada', description: 'old' });
  backEnd.answer('connection:refresh-user-info', { uniqueId: 'uid-Ada', description: 'ALLERGIC to nuts' });
  const done = handleContextAction('user.description', ada, here());
  render(createElement(I18nProvider, null, createElement(ConfirmHost)));
  await settled();
  const { send, answer } = useShownPrompt.getState().shown!;
  const sent = send!('new', {});
  await screen.findByText(/ALLERGIC/);
  await userEvent.keyboard('{Escape}');
  expect(await sent).toBe(false);
  answer(null);
  await done;
  expect(backEnd.sent('connection:edit-client-description')).toEqual([]);
});

test('before a channel is deleted, the question tells what is in it', async () => {
  const inner: TreeNode = { id: 'ch-2', type: 'channel', name: 'Inner', parentId: 'ch-1', children: [ada] };
  render(createElement(I18nProvider, null, createElement(ConfirmHost)));
  const done = handleContextAction('channel.delete', { ...lobby, children: [me, inner] }, here());
  await screen.findByText(/Unter-Channels: 1, Personen darin: 2/);
  await userEvent.keyboard('{Escape}');
  await done;
  expect(backEnd.sent('connection:delete-channel')).toEqual([]);
});

test('the entry of a group does what it says, also for who may not see its members', async () => {
  backEnd.answer('permissions:resolve-client-database-id', { clientDatabaseId: 42 });
  backEnd.answer('permissions:list-group-clients', () => Promise.reject(new Error('denied')));
  for (const groupId of [6, 7]) await handleContextAction(`user.serverGroup.toggle.${groupId}`, ada, here());
  const change = { clientDatabaseId: 42, connectionId: 'a' };
  expect(backEnd.sent('permissions:remove-group-client')).toEqual([{ groupId: 6, ...change }]);
  expect(backEnd.sent('permissions:add-group-client')).toEqual([{ groupId: 7, ...change }]);
});

test('a channel group is for the channel that the menu was opened in', async () => {
  backEnd.answer('permissions:resolve-client-database-id', { clientDatabaseId: 42 });
  await handleContextAction('user.channelGroup.set.5', ada, here());
  const vault = { ...lobby, id: 'ch-2', name: 'Vault', children: [{ ...ada, parentId: 'ch-2' }] };
  useMainStore.setState({ tree: [{ ...tree[0], children: [{ ...lobby, children: [me] }, vault] }] });
  await handleContextAction('user.channelGroup.set.5', ada, here());
  expect(backEnd.sent('connection:set-client-channel-group')).toMatchObject([{ channelId: 'ch-1' }]);
  expect(mainStore().eventLog[0].text).toMatch(/Ada.+Lobby.+Vault/);
});

test('a window about somebody is opened by who they are, whoever has the number by then', async () => {
  backEnd.answer('permissions:resolve-client-database-id', { clientDatabaseId: 42 });
  await handleContextAction('user.permissions.client', ada, here());
  const { clientId, clientUniqueId: uniqueId } = ADA;
  expect(backEnd.sent('permissions:resolve-client-database-id')).toMatchObject([{ clientId, uniqueId }]);
  expect(backEnd.sent('app:open-permission-editor-window')).toEqual([
    { tab: 'client', clientDatabaseId: 42, connectionId: 'a' },
  ]);
});

test('nobody takes a group from themselves without being asked', async () => {
  const done = handleContextAction('user.serverGroup.toggle.6', me, here());
  await settled();
  useMainStore.setState({ tree: [] }); // which ends the question
  await done;
  expect(backEnd.sent('permissions:resolve-client-database-id')).toEqual([]);
});

test('whispering to a channel ends when it is chosen again, and failures reach the log', async () => {
  await handleContextAction('channel.whisper', lobby, here());
  await handleContextAction('channel.whisper', lobby, here());
  expect([backEnd.sent('voice:set-whisper-held'), backEnd.sent('voice:stop-whisper')]).toEqual([[true], [null]]);

  backEnd.answer('connection:set-client-talker', () => Promise.reject(new Error('no')));
  await handleContextAction('user.talkPowerGrant', ada, here());
  await handleContextAction('user.serverGroup.toggle.6', ada, here());
  expect(mainStore().eventLog.slice(0, 2)).toMatchObject([
    { level: 'warn', text: 'Servergruppe (keine Database-ID): noch nicht verfügbar' },
    { level: 'error', text: 'Ada — no' },
  ]);
});
