import { act, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import user from '@testing-library/user-event';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { I18nProvider, setLocale } from '../../i18n';
import { UNTIL_ANSWERED } from '../../lib/endings';
import type { Asked, TreeNode } from '../../contract';
import { mainStore } from '../../store';
import { here } from '../../store/access';
import { dropRequests } from '../../store/moderation';
import { backEnd } from '../../testing/backEnd';
import { channel, client, homeTree, lateAnswer, serverTree, startConnected, tabs } from '../../testing/server';
import { askForOwnNickname } from '../../menus/client-actions';
import { ConfirmHost } from '../../ui/confirm';
import { prompt } from '../../window/prompt';
import { AwayControl } from '../away/AwayControl';
import { TextPromptHost } from '../window/TextPromptHost';
import { SmallDialogs } from './SmallDialogs';

const KIM = { clientId: 2, nickname: 'Kim' };
const click = (name: string) => user.click(screen.getByRole('button', { name }));

beforeEach(async () => {
  setLocale('en');
  await startConnected();
  render(
    <I18nProvider>
      <AwayControl />
      <SmallDialogs />
      <TextPromptHost />
      <ConfirmHost />
    </I18nProvider>,
  );
});

test('a wrong channel password says so, and the next try replaces it', async () => {
  backEnd.answer(
    'connection:join-channel',
    ({ password }) => password === 'open' || Promise.reject(Object.assign(new Error('refused'), { id: 781 })),
  );
  await act(() => mainStore().joinChannel('ch-2'));
  await user.keyboard('shut{Enter}');
  expect((await screen.findByRole('alert')).textContent).toBe('Wrong channel password');
  await user.keyboard('open{Enter}');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
});

test('a refused kick keeps its reason; another client gets an empty form', async () => {
  backEnd.answer('connection:kick-client', () => Promise.reject(new Error('insufficient client permissions')));
  act(() => mainStore().openKickRequest({ at: here(), ...KIM, reasonId: 4 }));
  await user.keyboard('spam{Enter}');
  await screen.findByRole('alert');
  expect(backEnd.sent('connection:kick-client')).toEqual([{ ...KIM, reasonId: 4, reason: 'spam', connectionId: 'a' }]);
  expect(screen.getByLabelText('Reason')).toHaveProperty('value', 'spam');
  act(() => mainStore().openKickRequest({ at: here(), clientId: 3, nickname: 'Sam', reasonId: 4 }));
  expect(screen.getByLabelText('Reason')).toHaveProperty('value', '');
});

test.each([
  ['is gone', 'spam', ''],
  ['comes back when it is long', 'spam '.repeat(20), 'spam '.repeat(20)],
])('what was written in a dialog that is closed by hand %s', async (_, written, found) => {
  const open = () => act(() => mainStore().openKickRequest({ at: here(), ...KIM, reasonId: 4 }));
  open();
  await user.keyboard(`${written}{Escape}`);
  open();
  expect(screen.getByLabelText('Reason')).toHaveProperty('value', found);
});

const seeTree = (...guests: TreeNode[]) =>
  act(async () => backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree: homeTree(...guests) }));

test('whoever has left the channel meanwhile is not kicked from the next one', async () => {
  const inChannels = (...rooms: TreeNode[]) =>
    act(async () => backEnd.emit('connection:on-tree-changed', { connectionId: 'a', tree: serverTree(...rooms) }));
  await inChannels(channel(1, 'Lobby', [client(7, 'Ada')]), channel(2, 'Vault'));
  act(() =>
    mainStore().openKickRequest({
      ...{ clientId: 7, clientUniqueId: 'uid-Ada', nickname: 'Ada' },
      ...{ reasonId: 4, channelId: 'ch-1', at: here() },
    }),
  );
  await inChannels(channel(1, 'Lobby'), channel(2, 'Vault', [client(7, 'Ada')]));
  await screen.findByText(/Ada switched .+ Lobby .+ Vault/);
  await user.keyboard('noise{Enter}');
  expect(backEnd.sent('connection:kick-client')).toEqual([]);
});

test('a poke whose target has left says so, stays, and reaches them when they are back', async () => {
  const ada = { clientId: 7, clientUniqueId: 'uid-Ada', nickname: 'Ada' };
  await seeTree(client(7, 'Ada'));
  act(() => mainStore().openPokeSend({ ...ada, at: here() }));
  await user.keyboard('please sto');
  await seeTree(client(7, 'Newcomer'));
  backEnd.answer('connection:poke', () => Promise.reject(new Error('Ada is no longer here')));
  await user.keyboard('p{Enter}');
  await screen.findByText('Ada is no longer here');
  backEnd.answer('connection:poke', null);
  await user.keyboard('{Enter}');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(backEnd.sent('connection:poke').at(-1)).toMatchObject({ ...ada, message: 'please stop' });
});

test('a poke that fails with its connection leaves its text in the log', async () => {
  let fail = (_: Error) => {};
  await seeTree(client(7, 'Ada'));
  backEnd.answer('connection:poke', () => new Promise((_, reject) => (fail = reject)));
  act(() => mainStore().openPokeSend({ at: here(), clientId: 7, clientUniqueId: 'uid-Ada', nickname: 'Ada' }));
  await user.keyboard('come at nine{Enter}');
  act(() => dropRequests());
  await act(async () => fail(new Error('lost')));
  expect(mainStore().eventLog[0]).toMatchObject({
    text: 'Poke — a: Ada: come at nine — lost',
    level: 'error',
  });
});

/** A poke that the server answers when the test likes. */
async function pokeSlowly(text: string) {
  const answer = lateAnswer();
  backEnd.answer('connection:poke', answer.ask);
  act(() => mainStore().openPokeSend({ at: here(), ...KIM }));
  await user.keyboard(`${text}{Enter}`);
  const { errand } = backEnd.calls.findLast(({ channel }) => channel === 'connection:poke')!.payload as Asked;
  return { ...answer, tell: (isSent: boolean) => act(() => backEnd.emit('app:on-errand-sent', { errand, isSent })) };
}
const written = () => screen.getByRole<HTMLInputElement>('textbox').value;

test('"Cancel" takes back what the server has not got, and says nothing of it', async () => {
  const poke = await pokeSlowly('wake up');
  backEnd.answer('app:take-back', () => {
    poke.give(Promise.reject(new Error('taken-back')));
    return true;
  });
  const before = mainStore().eventLog.length;
  await click('Cancel');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(mainStore().eventLog).toHaveLength(before);
  act(() => mainStore().openPokeSend({ at: here(), ...KIM }));
  expect(written()).toBe('');
});

test('what has gone out meanwhile cannot be cancelled, only closed', async () => {
  const poke = await pokeSlowly('wake up');
  backEnd.answer('app:take-back', false);
  await click('Cancel');
  expect(screen.getByRole('dialog')).toBeTruthy();
  await poke.tell(true);
  expect(written()).toBe('wake up');
  await user.click(screen.getByText('Close'));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
});

test.each([
  ['the × closes it', () => user.click(screen.getByRole('button', { name: 'Close' }))],
  ['its user turns to another server', async () => act(() => dropRequests())],
])(
  'a poke goes out although %s before the server has it, and waits in the next dialog when it is refused',
  async (_, go) => {
    const poke = await pokeSlowly('wake up');
    await go();
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
    expect(backEnd.sent('app:take-back')).toEqual([]);
    await act(async () => poke.give(Promise.reject(new Error('no right'))));
    expect(mainStore().eventLog[0].text).toBe('Poke — a: Kim: wake up — no right');
    act(() => mainStore().openPokeSend({ at: here(), ...KIM }));
    expect(written()).toBe('wake up');
  },
);

test.each([
  ['taken', null, 'You poked Kim: wake up', ''],
  ['refused', new Error('no right'), 'Poke — a: Kim: wake up — no right', 'wake up'],
])('a poke that is %s late is told by name, and leaves alone what was opened since', async (_, failure, end, kept) => {
  const first = await pokeSlowly('wake up');
  await first.tell(true);
  await user.keyboard('{Escape}');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  act(() => mainStore().openPokeSend({ at: here(), ...KIM }));
  expect([written(), screen.queryByText(/Not sent yet/)]).toEqual(['', null]);
  await user.keyboard('the sec');
  await act(async () => first.give(failure ? Promise.reject(failure) : null));
  await user.keyboard('ond');
  expect(written()).toBe('the second');
  expect(mainStore().eventLog[0].text).toBe(end);
  expect(screen.queryByText('Not sent: “wake up”') !== null).toBe(failure !== null);

  await user.keyboard('{Escape}');
  const next = await pokeSlowly('wake up');
  await next.tell(true);
  await user.keyboard('{Escape}');
  await act(async () => next.give(failure ? Promise.reject(failure) : null));
  act(() => mainStore().openPokeSend({ at: here(), ...KIM }));
  expect(written()).toBe(kept);
});

test('a ban goes out with the kinds that are ticked and permitted, or by unique id for somebody absent', async () => {
  backEnd.answer('permissions:get-own', { known: true, values: { b_client_ban_create: 1, b_client_ban_name: 1 } });
  act(() => mainStore().openBanRequest({ ...KIM, at: here() }));
  await waitFor(() => expect(screen.getByLabelText('IP address')).toHaveProperty('disabled', true));
  await click('Ban');
  expect(backEnd.sent('connection:ban-client')).toMatchObject([
    { banUid: true, banIp: false, banHwid: false, banName: false, durationSeconds: 0 },
  ]);
  act(() => mainStore().openBanRequest({ at: here(), clientUniqueId: 'gone', nickname: 'Sam' }));
  fireEvent.change(screen.getByRole('spinbutton'), { target: { value: '60' } });
  await click('Ban');
  expect(backEnd.sent('connection:ban-client').at(-1)).toMatchObject({
    ...{ clientId: 0, clientUniqueId: 'gone', durationSeconds: 60 },
    ...{ banUid: true, banIp: false, banHwid: false, banName: false },
  });
});

test('a duration that is no number bans nobody, and certainly not for ever', async () => {
  act(() => mainStore().openBanRequest({ at: here(), clientUniqueId: 'gone', nickname: 'Sam' }));
  const duration = screen.getByRole<HTMLInputElement>('spinbutton');
  fireEvent.change(duration, { target: { value: '30' } });
  // What a browser says of "30m".
  Object.defineProperty(duration, 'validity', { value: { badInput: true }, configurable: true });
  fireEvent.change(duration, { target: { value: '' } });
  fireEvent.blur(duration);
  await click('Ban');
  expect(backEnd.sent('connection:ban-client')).toEqual([]);
  expect(screen.getByText('Only digits are understood here')).toBeTruthy();
  Reflect.deleteProperty(duration, 'validity');
  await user.click(screen.getByText('1 hour'));
  await click('Ban');
  expect(backEnd.sent('connection:ban-client')).toMatchObject([{ clientUniqueId: 'gone', durationSeconds: 3600 }]);
});

test('a ban keeps its person and all that was chosen when they leave meanwhile', async () => {
  const ada = { clientId: 7, clientUniqueId: 'uid-Ada', nickname: 'Ada' };
  await seeTree(client(7, 'Ada'));
  act(() => mainStore().openBanRequest({ ...ada, at: here() }));
  fireEvent.change(screen.getByRole('spinbutton'), { target: { value: '3600' } });
  for (const kind of ['Unique ID', 'Nickname']) await user.click(screen.getByLabelText(kind));
  await user.type(screen.getByLabelText('Reason'), 'spam');
  await seeTree(client(7, 'Newcomer'));
  await user.keyboard('{Enter}');
  expect(backEnd.sent('connection:ban-client')).toMatchObject([
    { ...ada, reason: 'spam', durationSeconds: 3600, banUid: false, banName: true },
  ]);
});

test('a ban that would lock the user out as well is asked about first', async () => {
  backEnd.answer('connection:ban-client', ({ banOwnAddress }) =>
    banOwnAddress ? { banned: ['ip' as const], missing: [] } : Promise.reject(new Error('bans-own-address')),
  );
  act(() => mainStore().openBanRequest({ ...KIM, at: here() }));
  await click('Ban');
  await screen.findByText(/Kim has the same IP address as you/);
  await user.click(within(screen.getByRole('alertdialog')).getByText('OK'));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(backEnd.sent('connection:ban-client')).toHaveLength(2);
});

test('cancelling the volume brings back the one it began with, also after a reset', async () => {
  mainStore().setClientLocalAudio(2, { volume: 5 });
  act(() => mainStore().openVolumeDialog(KIM));
  fireEvent.change(screen.getByRole('slider'), { target: { value: 150 } });
  await click('Reset');
  await click('Cancel');
  expect(backEnd.sent('voice:set-client-local-audio').map((sent: any) => sent.volume)).toEqual([5, 200, 100, 5]);
});

test('cancelling a reconnection closes the tab that it is about, unless that is back', async () => {
  const become = (state: 'reconnecting' | 'connected') => {
    const { connections, ...more } = tabs('a');
    const now = { ...more, connections: connections.map((tab) => ({ ...tab, state })) };
    act(() => backEnd.emit('connection:on-connections-changed', now));
  };
  become('reconnecting');
  act(() => backEnd.emit('connection:on-disconnect-notice', { connectionId: 'b', title: 'Lost', reconnecting: true }));
  become('connected');
  expect(screen.queryByText('Cancel reconnection')).toBeNull();
  become('reconnecting');
  await act(async () => fireEvent.click(screen.getByText('Cancel reconnection')));
  expect(backEnd.sent('connection:disconnect')).toEqual([{ connectionId: 'b' }]);
});

test('what is written in a prompt that ends by itself waits for the next one', async () => {
  const sent: string[] = [];
  const ask = (signal: AbortSignal) =>
    act(() => {
      const send = async (text: string) => sent.push(text);
      void prompt({ title: 'Description', label: 'Text', initialValue: 'Old', place: 'Kim', signal, send });
    });
  const gone = new AbortController();
  ask(gone.signal);
  await user.keyboard('half a thou');
  act(() => gone.abort());
  expect(screen.queryByRole('dialog')).toBeNull();
  ask(UNTIL_ANSWERED);
  await user.keyboard('ght{Enter}');
  ask(UNTIL_ANSWERED);
  expect([sent, screen.getByLabelText<HTMLInputElement>('Text').value]).toEqual([['half a thought'], 'Old']);
  await click('Cancel');
});

test('a nickname that is taken can be mended in the prompt', async () => {
  backEnd.answer('connection:set-own-nickname', ({ nickname }) =>
    nickname === 'Ann' ? Promise.reject(new Error('already taken')) : null,
  );
  act(() => void askForOwnNickname({ title: 'Change nickname', label: 'Nickname', initialValue: 'Me' }));
  await user.keyboard('Ann{Enter}');
  await screen.findByText('already taken');
  await user.keyboard('Anna{Enter}');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(backEnd.sent('connection:set-own-nickname')).toMatchObject([{ nickname: 'Ann' }, { nickname: 'Anna' }]);
});

test('a notice leaves the focus to whoever is writing, and takes it from everybody else', async () => {
  const field = document.body.insertBefore(document.createElement('textarea'), document.body.firstChild);
  onTestFinished(() => field.remove());
  const focused = [];
  for (const element of [field, document.body]) {
    (document.activeElement as HTMLElement).blur();
    element.focus();
    act(() => backEnd.emit('connection:on-disconnect-notice', { title: 'Kicked', message: 'Please read the rules' }));
    focused.push(document.activeElement);
    act(() => mainStore().clearDisconnectNotice());
  }
  expect(focused).toEqual([field, expect.objectContaining({ textContent: 'OK' })]);

  // Enter sends nothing of what is being written beneath it, and after a pause it is meant for the notice.
  const heard: string[] = [];
  field.addEventListener('keydown', ({ key }) => heard.push(key));
  field.focus();
  act(() => backEnd.emit('connection:on-disconnect-notice', { title: 'Kicked', message: 'Please read the rules' }));
  await user.keyboard('a{Enter}b{Enter}');
  expect([heard, field.value, document.activeElement]).toEqual([['a', 'b'], 'ab', field]);
  const later = performance.now() + 1500;
  vi.spyOn(performance, 'now').mockReturnValue(later);
  await user.keyboard('{Enter}');
  expect([heard, field.value, document.activeElement!.textContent]).toEqual([['a', 'b'], 'ab', 'OK']);
  vi.restoreAllMocks();
});

test('an emptied away message is no message', async () => {
  localStorage.setItem('orvane.client.awayMessage', 'Lunch');
  backEnd.answer(
    'context-menu:show',
    ({ items }) => items.find((item: any) => item.label?.includes('message for all')).id,
  );
  await click('Away options');
  await user.clear(await screen.findByDisplayValue('Lunch'));
  await click('OK');
  expect(backEnd.sent('connection:set-away')).toEqual([{ away: true, message: '', all: true }]);
});

test('an away message goes to the server for which it was written', async () => {
  backEnd.answer(
    'context-menu:show',
    ({ items }) => items.find((item: any) => item.label?.includes('message for this')).id,
  );
  await click('Away options');
  await user.type(await screen.findByRole('textbox'), 'Lunch');
  await act(() => mainStore().setActiveConnection('b'));
  await click('OK');
  expect(backEnd.sent('connection:set-away')).toEqual([
    { away: true, message: 'Lunch', all: false, connectionId: 'a' },
  ]);
});

test('a second prompt cancels the first, and takes no blank answer', async () => {
  let answers!: Promise<unknown>;
  act(
    () =>
      void (answers = Promise.all([
        prompt({ title: 'A', label: 'A', signal: UNTIL_ANSWERED }),
        prompt({ title: 'B', label: 'B', initialValue: 'old', signal: UNTIL_ANSWERED }),
      ])),
  );
  await user.keyboard(' {Enter}new{Enter}');
  expect(await answers).toEqual([null, ' new']);
});
