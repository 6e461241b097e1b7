import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { TreeNode } from '../contract';
import { mainStore, promptForConnection } from '.';
import { here } from './access';
import { TREE_CACHE_KEY } from '../lib/settings';
import { t } from '../i18n';
import { findContact, upsertContact } from '../services/contacts/contacts';
import { lastNickname } from '../services/profiles/nickname';
import { useShownQuestion } from '../ui/confirm';
import { useShownPrompt } from '../window/prompt';
import { backEnd } from '../testing/backEnd';
import {
  answerAsServer,
  channel,
  client,
  homeTree,
  lateAnswer,
  message,
  serverTree,
  settled,
  startConnected,
  startStore,
  tabs,
} from '../testing/server';
import { keepDraft } from '../window/drafts';
import { draftIn, draftPlace } from './drafts';
import { unreadHere } from './offline-messages';

const REQUEST = { address: 'A.test', nickname: 'Mia' };
const bookmark = (label: string, nickname = 'Mia') => ({
  id: label,
  label,
  address: label,
  nickname,
  connectOnStartup: true,
});

describe('with no tab open', () => {
  beforeEach(async () => {
    backEnd.answer('connection:list', tabs(null, []));
    backEnd.answer('identity:get-active', { id: 'i', name: 'New identity' });
    backEnd.answer('identity:list', [{ id: 'i', name: 'New identity' }]);
    backEnd.answer('connection:connect', ({ address }) => {
      if (address === 'refused') throw new Error('no such host');
      backEnd.answer('connection:list', tabs('a', ['a'], 'connecting'));
      backEnd.answer('connection:get-state', 'connecting');
    });
    await startStore();
  });

  test('the cached tree stands in until the server has accepted us, and what was asked too early is asked again', async () => {
    const cached = serverTree(channel(9, 'Yesterday'));
    localStorage.setItem(TREE_CACHE_KEY, JSON.stringify({ 'a.test': { savedAt: Date.now(), tree: cached } }));
    await mainStore().connect(REQUEST);
    backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree: serverTree() });
    expect(mainStore()).toMatchObject({ tree: cached, treeFromCache: true, statusText: 'Verbinde…' });
    expect(await mainStore().connect(REQUEST)).toBe(false);

    answerAsServer();
    backEnd.calls = [];
    backEnd.answer('connection:list-offline-messages', [{ read: false }, { read: true }]);
    backEnd.emit('connection:on-state-changed', { connectionId: 'a', state: 'connected' });
    await settled();
    expect(mainStore()).toMatchObject({ tree: homeTree(), treeFromCache: false, unreadOfflineMessages: { a: 1 } });
    expect(backEnd.sent('connection:select-node')).toEqual(['server-root']);
    expect(backEnd.sent('chat:get-messages')).toContain('server-root');
  });

  test('an answer that an event has overtaken does not undo it', async () => {
    const state = lateAnswer();
    backEnd.answer('connection:connect', () => {
      backEnd.answer('connection:list', tabs('a', ['a'], 'connecting'));
      backEnd.answer('connection:get-state', state.ask);
    });
    const connecting = mainStore().connect(REQUEST);
    await settled();
    backEnd.emit('connection:on-state-changed', { connectionId: 'a', state: 'error' });
    state.give('connecting');
    await connecting;
    expect(mainStore().connectionState).toBe('error');
  });

  test.each([
    ['channel', () => mainStore().selectNode('ch-1', 'channel'), { selectedNodeId: 'ch-1' }],
    ['chat', () => mainStore().setSidePanelView('chat'), { sidePanelView: 'chat' }],
  ])('the %s that the user turns to while a slow server is being entered stays', async (_, turn, shown) => {
    const info = lateAnswer();
    backEnd.answer('connection:connect', () => {
      answerAsServer();
      backEnd.answer('connection:list', tabs('a', ['a']));
      backEnd.answer('connection:get-server-info', info.ask);
    });
    const connecting = mainStore().connect(REQUEST);
    await settled();
    void turn();
    info.give(null);
    await connecting;
    expect(mainStore()).toMatchObject(shown);
  });

  test('start-up bookmarks connect in turn, also after a failure', async () => {
    backEnd.answer('bookmarks:list', [
      bookmark('refused'),
      { ...bookmark('idle'), connectOnStartup: false },
      bookmark('b'),
    ]);
    backEnd.answer('app:consume-startup-auto-connect', true);
    await startStore();
    expect(backEnd.sent('connection:connect')).toMatchObject([
      { address: 'refused', newTab: false },
      { address: 'b', newTab: true },
    ]);
    expect(mainStore().eventLog[0]).toMatchObject({ text: 'refused: no such host', level: 'error' });
  });

  test("a bookmark's own identity does not become the default of the others", async () => {
    const identities = ['mine', 'work'].map((id) => ({ id, name: id }));
    backEnd.answer('identity:list', identities);
    backEnd.answer('identity:get-active', identities[0]);
    backEnd.answer('connection:connect', ({ identityId }) => {
      backEnd.answer(
        'identity:get-active',
        identities.find(({ id }) => id === identityId)!,
      );
    });
    await mainStore().connectBookmark({ ...bookmark('a'), identityId: 'work' });
    await mainStore().connectBookmark(bookmark('b'), { newTab: true });
    // As of one that was made on another computer.
    await mainStore().connectBookmark({ ...bookmark('c'), identityId: 'deleted' }, { newTab: true });
    const identitiesUsed = ['work', 'mine', 'mine'].map((identityId) => ({ identityId }));
    expect(backEnd.sent('connection:connect')).toMatchObject(identitiesUsed);
    expect(mainStore().eventLog[0].text).toContain('mine');
  });

  test('a nickname that stands in a bookmark is used; one that is guessed never belongs to another identity', async () => {
    const second = { id: 'second', name: 'New identity' };
    backEnd.answer('identity:list', [{ id: 'mine', name: 'Mia' }, second]);
    backEnd.answer('identity:get-active', second);
    onTestFinished(useShownPrompt.subscribe(({ shown }) => shown?.answer('Shadow')));
    await mainStore().connectBookmark(bookmark('a', 'Mia'));
    await mainStore().connectBookmark(bookmark('b', 'Orvane User'), { newTab: true });
    expect(backEnd.sent('connection:connect')).toMatchObject([
      { identityId: 'second', nickname: 'Mia' },
      { identityId: 'second', nickname: 'Shadow' },
    ]);
  });

  test('a placeholder nickname is asked for once and names the identity; cancelling connects nothing', async () => {
    const answers = [null, 'Robin'];
    onTestFinished(useShownPrompt.subscribe(({ shown }) => shown?.answer(answers.shift()!)));
    expect(await mainStore().connectBookmark(bookmark('b', 'another orvane USER'))).toBe(false);
    await mainStore().applyConnectUrl({ address: 'b', privilegeKey: 'key', password: null });
    expect(backEnd.sent('connection:connect')).toEqual([
      { address: 'b', nickname: 'Robin', privilegeKey: 'key', identityId: 'i', useForumIdentity: false, newTab: false },
    ]);
    expect(backEnd.sent('identity:rename')).toEqual([{ id: 'i', name: 'Robin' }]);
    await mainStore().connectBookmark(bookmark('b', 'another orvane USER'), { newTab: true });
    expect(backEnd.sent('connection:connect')[1]).toMatchObject({ nickname: 'Robin' });
    await mainStore().applyConnectUrl({ address: 'b', nickname: 'Clown' });
    expect(backEnd.sent('connection:connect')[2]).toMatchObject({ nickname: 'Clown' });
    expect(lastNickname()).toBe('Robin');
  });
});

describe('when connected', () => {
  beforeEach(startConnected);

  test("another tab's events change nothing, except its pokes", () => {
    const before = mainStore();
    backEnd.emit('connection:on-state-changed', { connectionId: 'b', state: 'error' });
    backEnd.emit('connection:on-tree-changed', { connectionId: 'b', tree: [] });
    backEnd.emit('connection:on-talking-changed', { connectionId: 'b', clientId: 2, talking: true });
    backEnd.emit('connection:on-poke', { connectionId: 'b', invokerId: 2, message: 'hey' });
    expect(mainStore()).toBe(before);
    expect(backEnd.sent('app:open-poke-received-window')).toMatchObject([{ serverName: 'b' }]);
  });

  test.each([
    ['the switch to another', () => backEnd.emit('connection:on-connections-changed', tabs('b'))],
    ['its loss', () => backEnd.emit('connection:on-state-changed', 'reconnecting')],
  ])('requests and prompts about one server do not outlive %s', async (_, leave) => {
    mainStore().openKickRequest({ at: here(), clientId: 2, nickname: 'Kim', reasonId: 5 });
    mainStore().openPokeSend({ at: here(), clientId: 2, nickname: 'Kim' });
    const asked = promptForConnection({ title: '', label: '' });
    leave();
    expect(await asked).toBeNull();
    expect(mainStore()).toMatchObject({ kickRequest: null, pokeSendTarget: null });
  });

  test("the old server's tree goes at once when another tab is chosen: a click on it would act there", async () => {
    const answer = lateAnswer();
    backEnd.answer('connection:set-active', answer.ask);
    const switching = mainStore().setActiveConnection('b');
    expect(mainStore()).toMatchObject({ activeConnectionId: 'b', tree: [] });
    answer.give(tabs('b'));
    await switching;
    expect(mainStore().tree).toEqual(homeTree());
  });

  test('nothing changes for whoever is led to a server that was left meanwhile', async () => {
    const before = mainStore();
    await mainStore().setActiveConnection('left');
    expect(mainStore()).toBe(before);
  });

  test("the old server's tree goes at once when the active tab is closed, and comes back if it can't be", async () => {
    const answer = lateAnswer();
    backEnd.answer('connection:disconnect', answer.ask);
    const closing = mainStore().disconnect();
    expect(mainStore()).toMatchObject({ activeConnectionId: 'b', tree: [], connections: [{ id: 'b' }] });
    answer.give(Promise.reject(new Error('hangs')));
    await expect(closing).rejects.toThrow('hangs');
    expect(mainStore()).toMatchObject({ activeConnectionId: 'a', tree: homeTree() });
  });

  test("one server's last words wait until another's are read", () => {
    const notice = (connectionId: string, title: string, reconnecting = false) =>
      backEnd.emit('connection:on-disconnect-notice', { connectionId, title, message: '', timestamp: 1, reconnecting });
    notice('a', 'Lost', true);
    notice('a', 'Kicked');
    notice('b', 'Lost', true);
    notice('b', 'Banned');
    expect(mainStore().disconnectNotice?.title).toBe('Kicked');
    mainStore().clearDisconnectNotice();
    expect(mainStore().disconnectNotice?.title).toBe('Banned');
    mainStore().clearDisconnectNotice();
    expect(mainStore().disconnectNotice).toBeNull();
  });

  test("a tab that enters another server brings nothing of the old one's chats and key questions along", async () => {
    keepDraft(draftPlace(mainStore(), 'server-root'), 'only for them');
    await mainStore().activateChat('pm-uid-uid-Kim', 'Kim');
    backEnd.emit('connection:on-privilege-key-requested', { connectionId: 'a', serverName: 'Home' });
    const { connections, ...rest } = tabs('a', ['a', 'b'], 'connecting');
    connections[0].address = 'elsewhere.test';
    backEnd.emit('connection:on-connections-changed', { ...rest, connections });
    expect(mainStore()).toMatchObject({ chatTabs: ['server-root'], privilegeKeyPrompts: [], tree: [] });
    expect(draftIn(draftPlace(mainStore(), 'server-root'))).toBe('');
  });

  test('two identities on one server have drafts of their own, and whoever comes back in another tab finds theirs', () => {
    const show = (activeConnectionId: string, ids: string[]) => {
      const connections = tabs(null, ids).connections.map((tab) => ({
        ...tab,
        address: 'home.test',
        identity: tab.id === 'b' ? 'second' : 'first',
      }));
      backEnd.emit('connection:on-connections-changed', { activeConnectionId, connections });
      return ['server-root', 'pm-7'].map((chat) => draftIn(draftPlace(mainStore(), chat)));
    };
    show('a', ['a', 'b']);
    for (const chat of ['server-root', 'pm-7']) keepDraft(draftPlace(mainStore(), chat), 'begun here');
    expect(show('b', ['a', 'b'])).toEqual(['', '']);
    expect(show('b', ['b'])).toEqual(['', '']);
    expect(show('c', ['b', 'c'])).toEqual(['begun here', '']);
  });

  test('unread offline messages are counted for each server, and a switch keeps the count', async () => {
    backEnd.answer('connection:list-offline-messages', [{ read: false }]);
    const unread = [];
    for (const id of ['b', 'a', 'b']) {
      backEnd.emit('connection:on-connections-changed', tabs(id));
      await settled();
      unread.push(unreadHere(mainStore()));
    }
    expect(unread).toEqual([1, 0, 1]);
  });

  test('after a failed move those are marked again who are still there, and no newcomer with an old number', async () => {
    const see = (...people: TreeNode[]) =>
      backEnd.emit('connection:on-tree-changed', {
        connectionId: 'a',
        tree: serverTree(channel(1, 'Lobby', [client(1, 'Me', ['self']), ...people])),
      });
    see(client(2, 'Kim'), client(3, 'Ada'), client(4, 'Bob'));
    mainStore().addNodesToSelection(['u-2', 'u-3', 'u-4']);
    backEnd.answer('connection:move-clients', () => {
      see(client(2, 'Kim'), client(3, 'Newcomer'), client(9, 'Bob'));
      return Promise.reject(new Error('channel full'));
    });
    const people = [2, 3, 4].map((clientId) => ({ clientId }));
    await mainStore().moveClientsToChannel(people, 'ch-2', here());
    expect(mainStore().selectedNodeIds).toEqual(['u-2', 'u-9']);
  });

  test('what a ban could not go by is told', async () => {
    mainStore().openBanRequest({ at: here(), clientId: 2, nickname: 'Kim' });
    backEnd.answer('connection:ban-client', { banned: ['uid'], missing: ['ip', 'hwid'] });
    await mainStore().confirmBanRequest('', 0, { uid: true, ip: true, hwid: true, name: false });
    expect(mainStore().eventLog[0].text).toMatch(/Kim.*IP.*Hardware/);
  });

  test.each(['disconnect', 'disconnectAll'] as const)('%s saves the recording, also at a second try', async (leave) => {
    const paths = ['/full/a.wav', '/roomy/a.wav'];
    backEnd.answer('voice:stop-recording', { empty: false, recording: 'token' });
    backEnd.answer('app:show-save-dialog', () => paths.shift()!);
    backEnd.answer('app:write-binary-file', ({ path }) =>
      path.startsWith('/full') ? Promise.reject(new Error('full')) : null,
    );
    await mainStore().toggleRecording();
    backEnd.answer('connection:list', tabs(null, []));
    backEnd.answer('connection:get-state', 'disconnected');
    backEnd.answer('connection:get-tree', []);
    await mainStore()[leave]();
    await settled();
    expect(backEnd.sent('app:write-binary-file').at(-1)).toEqual({ path: '/roomy/a.wav', recording: 'token' });
    expect(backEnd.sent('app:show-save-dialog')[1]).toMatchObject({ title: expect.stringContaining('full') });
    expect(mainStore()).toMatchObject({ recording: false, chatTabs: [], tree: [], connectionState: 'disconnected' });
  });

  test('a full recording ends and asks for its name', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    backEnd.answer('voice:stop-recording', { empty: false, recording: 'token' });
    backEnd.answer('app:show-save-dialog', '/home/me/call.wav');
    await mainStore().toggleRecording();
    await vi.advanceTimersByTimeAsync(30 * 60_000);
    expect(mainStore().eventLog).toContainEqual(
      expect.objectContaining({ text: expect.stringContaining('30'), level: 'warn' }),
    );
    expect(mainStore().recording).toBe(false);
    expect(backEnd.sent('app:write-binary-file')).toEqual([{ path: '/home/me/call.wav', recording: 'token' }]);
  });

  test('a page that is loaded anew can still stop the recording', async () => {
    backEnd.answer('voice:is-recording', { recording: true });
    await startStore();
    await mainStore().toggleRecording();
    expect(backEnd.sent('voice:stop-recording')).toEqual([{ keep: true }]);
  });

  test('two presses of the microphone button do what it says when they come', async () => {
    backEnd.emit('voice:on-state-changed', { muted: false });
    await Promise.all([mainStore().toggleMuted(), mainStore().toggleMuted()]);
    expect(backEnd.sent('voice:set-muted')).toEqual([true, true]);
  });

  test('that nobody here hears the user is said no longer than it is true', () => {
    const { connections } = tabs('a');
    const show = (microphone: 'waits' | 'on') =>
      backEnd.emit('connection:on-connections-changed', {
        activeConnectionId: 'a',
        connections: [{ ...connections[0], microphone }, connections[1]],
      });
    const message = t('log.microphoneWaits');
    show('waits');
    backEnd.emit('voice:on-notice', { level: 'warn', message });
    show('waits');
    expect(mainStore().uiToast).toBe(message);
    show('on');
    expect(mainStore().uiToast).toBeNull();
  });

  test('away keeps the microphone and the speakers off, and without a message says none', async () => {
    backEnd.emit('voice:on-state-changed', { muted: true, deafened: true });
    backEnd.answer('voice:get-state', mainStore().voiceState);
    await mainStore().setAway('Lunch');
    await mainStore().toggleMuted();
    await mainStore().toggleDeafened();
    expect(backEnd.sent('voice:set-deafened')).toEqual([]);
    expect(mainStore().uiToast).toBe('Du bist abwesend, also hört dich niemand');
    await mainStore().toggleAway();
    expect(mainStore().uiToast).toBeNull();
    await mainStore().toggleAway();
    expect(backEnd.sent('connection:set-away').slice(1)).toEqual([
      { away: false, message: '', connectionId: 'a' },
      { away: true, message: '', connectionId: 'a' },
    ]);
  });

  test('a late answer sends nobody away who is back', async () => {
    const answer = lateAnswer();
    backEnd.answer('connection:set-away', ({ away }) => (away ? answer.ask() : null));
    const leaving = mainStore().setAway(true);
    await mainStore().setAway(false);
    answer.give(null);
    await leaving;
    expect(mainStore().away).toBe(false);
  });

  test('a refusal that the log has with its permission is not told again', () => {
    const timestamp = Date.now();
    const refusal = { id: 'one', timestamp, text: 'Not allowed (failed on b_ban)', level: 'error' } as const;
    backEnd.emit('connection:on-event-log', { ...refusal, connectionId: 'a' });
    mainStore().pushError(new Error('Not allowed'));
    expect(mainStore().eventLog).toMatchObject([refusal]);
    mainStore().pushError(new Error('Not'));
    expect(mainStore().eventLog).toHaveLength(2);
  });

  test('whoever was met on a server stands in the contact book when it is left, in whichever tab', async () => {
    upsertContact('uid-Kim', { nickname: 'K' });
    backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree: homeTree(client(4, 'Kim')) });
    expect(findContact('uid-Kim')!.lastSeenAt).toBeNull();
    backEnd.emit('connection:on-connections-changed', tabs(null, []));
    expect(findContact('uid-Kim')).toMatchObject({ nickname: 'Kim', lastSeenAt: expect.any(Number) });
  });

  test('a link to a server on which one already is leads to its tab, and into its channel', async () => {
    const { address } = mainStore().connections[0];
    const tree = homeTree(channel(5, 'Games', [channel(6, 'Chess')]));
    backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree });
    await mainStore().applyConnectUrl({ address: address.toUpperCase(), defaultChannel: 'Lobby/Games/Chess' });
    expect(backEnd.sent('connection:connect')).toEqual([]);
    expect(backEnd.sent('connection:join-channel')).toMatchObject([{ channelId: 'ch-6' }]);
    await mainStore().applyConnectUrl({ address, defaultChannel: 'Gone' });
    expect(mainStore().eventLog[0].text).toContain('Gone');

    const { connectionId } = here();
    await mainStore().applyConnectUrl({ address, privilegeKey: 'k' });
    expect(backEnd.sent('app:open-dialog-window')).toMatchObject([{ params: { token: 'k', connectionId } }]);

    // Of two people there the one in front is meant.
    const { connections } = tabs('a');
    const both = connections.map((tab) => ({ ...tab, address }));
    backEnd.emit('connection:on-connections-changed', { activeConnectionId: 'a', connections: both.reverse() });
    await mainStore().applyConnectUrl({ address });
    expect(mainStore().activeConnectionId).toBe('a');
  });

  test('whoever is there with that identity is led to their tab, and into the channel; others are connected', async () => {
    backEnd.answer('identity:list', [{ id: 'mine', name: 'Mia' }]);
    backEnd.answer('identity:get-active', { id: 'mine', name: 'Mia' });
    const { connections } = tabs('a');
    const [identity, other] = ['mine', 'other'];
    const both = [
      { ...connections[0], identity: other },
      { ...connections[1], identity },
    ];
    backEnd.emit('connection:on-connections-changed', { activeConnectionId: 'a', connections: both });
    backEnd.answer('connection:set-active', { activeConnectionId: 'b', connections: both });
    expect(await mainStore().connect({ address: 'b.test', nickname: 'Mia', identityId: identity })).toBe(true);
    expect(mainStore().activeConnectionId).toBe('b');
    const room = { ...bookmark('b'), address: 'B.test:9987', defaultChannel: '/5' };
    backEnd.emit('connection:on-tree-changed', { connectionId: 'b', tree: homeTree(channel(5, 'Games')) });
    expect(await mainStore().connectBookmark(room)).toBe(true);
    expect(backEnd.sent('connection:join-channel')).toMatchObject([{ channelId: 'ch-5' }]);
    expect(backEnd.sent('connection:connect')).toEqual([]);
    await mainStore().connectBookmark({ ...bookmark('a'), address: 'a.test' });
    expect(backEnd.sent('connection:connect')).toMatchObject([{ address: 'a.test', identityId: 'mine' }]);

    const lost = [both[0], { ...both[1], state: 'reconnecting' as const }];
    backEnd.emit('connection:on-connections-changed', { activeConnectionId: 'a', connections: lost });
    await mainStore().connectBookmark(room);
    expect(backEnd.sent('connection:connect').at(-1)).toMatchObject({
      connectionId: 'b',
      defaultChannel: '/5',
      waitsForServer: true,
    });

    // Thrown out there while they look at another server: that one stays, with all that is on its way.
    const thrownOut = [both[0], { ...both[1], state: 'error' as const }];
    backEnd.emit('connection:on-connections-changed', { activeConnectionId: 'a', connections: thrownOut });
    backEnd.emit('chat:on-message', message('unread', 'pm-uid-Kim'));
    await mainStore().connectBookmark(room);
    expect(backEnd.sent('connection:connect')).toHaveLength(3);
    expect(backEnd.sent('connection:connect').at(-1)).toMatchObject({ connectionId: 'b' });
  });

  test('the server is left about which the user was asked, also when another one has come to the front', async () => {
    mainStore().setChatInFront(false);
    backEnd.emit('chat:on-message', message('unread', 'pm-uid-Kim'));
    const connecting = mainStore().connect({ address: 'c', nickname: 'Mia' });
    await vi.waitFor(() => expect(useShownQuestion.getState().shown).toBeTruthy());
    await mainStore().setActiveConnection('b');
    useShownQuestion.getState().shown!.answer(true);
    await connecting;
    expect(backEnd.sent('connection:connect')).toMatchObject([{ address: 'c', connectionId: 'a' }]);
  });

  test('who turns elsewhere on the way to a channel enters none there', async () => {
    const turned = lateAnswer();
    backEnd.answer('connection:set-active', turned.ask);
    backEnd.answer('connection:get-tree', homeTree(channel(5, 'Games')));
    const going = mainStore().applyConnectUrl({ address: 'b.test', defaultChannel: '/5' });
    await settled();
    backEnd.emit('connection:on-connections-changed', tabs('a'));
    turned.give(tabs('a'));
    await going;
    expect(mainStore().activeConnectionId).toBe('a');
    expect(backEnd.sent('connection:join-channel')).toEqual([]);
  });

  test('a poke of somebody blocked leaves no line', () => {
    upsertContact('uid-Troll', { status: 'blocked' });
    for (const name of ['Troll', 'Kim']) {
      const text = `You received a poke from [URL=client://3/uid-${name}~${name}]${name}[/URL]: hey`;
      const line = { id: name, timestamp: 1, text, level: 'info', kind: 'poke', connectionId: 'a' } as const;
      backEnd.emit('connection:on-event-log', line);
    }
    expect(mainStore().eventLog).toMatchObject([{ id: 'Kim' }]);
  });

  test('another window passes selection and failures to the main window', async () => {
    onTestFinished(() => void (location.hash = ''));
    const otherWindow = new BroadcastChannel('orvane.windows');
    onTestFinished(() => otherWindow.close());
    const told: unknown[] = [];
    otherWindow.onmessage = ({ data }) => told.push(data);
    location.hash = '#dialog/about';
    mainStore().pushError(new Error('refused'));
    await mainStore().selectNode('ch-1', 'channel');
    await vi.waitFor(() => expect(told).toHaveLength(2));
    expect(mainStore()).toHaveProperty('uiToast', 'refused');

    location.hash = '';
    await startStore();
    for (const message of told) otherWindow.postMessage(message);
    await vi.waitFor(() =>
      expect(mainStore()).toMatchObject({ eventLog: [{ text: 'refused' }], channelInfo: { name: 'Lobby' } }),
    );
  });
});
