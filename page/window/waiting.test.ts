import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { askedOnce } from '../lib/asked-once';
import { orderedSender } from '../lib/ordered-sender';
import { cancelWindow } from '../bridge';
import { backEnd } from '../testing/backEnd';
import { answerAsServer, channel, lateAnswer, serverTree, settled, startConnected, tabs } from '../testing/server';
import { closeWithPinnedConnection, useServerForm, useTree, useWindowConnection } from './connection';
import { usePing } from './ping';
import { OUTCOME, useAction } from './use-action';
import { useConnectionLoader, useLoader } from './use-loader';

test('the ordered sender has one call under way, sends the newest value next, and outlives a failure', async () => {
  const sent: number[] = [];
  const first = lateAnswer();
  const send = orderedSender((value: number) => (sent.push(value) === 1 ? first.ask() : Promise.resolve()));
  const calls = Promise.allSettled([1, 2, 3].map(send));
  await settled();
  expect(sent).toEqual([1]);
  first.give(Promise.reject(new Error('refused')));
  expect((await calls).map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
  await send(4);
  expect(sent).toEqual([1, 3, 4]);
});

test('a window that is opened again while it is open shows what the server says now', async () => {
  answerAsServer();
  backEnd.answer('connection:list-bans', [{ banId: 1 }]);
  const { result } = renderHook(() => useConnectionLoader((call) => call('connection:list-bans')));
  await act(settled);
  backEnd.answer('connection:list-bans', [{ banId: 2 }]);
  await act(async () => void window.dispatchEvent(new HashChangeEvent('hashchange')));
  await act(settled);
  expect([result.current.data, backEnd.sent('connection:list-bans').length]).toEqual([[{ banId: 2 }], 2]);
});

test('what could not be had is asked for again when it is shown much later, and what was had is not', async () => {
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  const answers: (string | null)[] = [null, 'picture'];
  const ask = vi.fn(async (_: string) => answers.shift());
  const useAnswer = askedOnce(ask);
  const shown: unknown[] = [];
  for (const minutes of [0, 1, 11, 11]) {
    vi.advanceTimersByTime(minutes * 60_000);
    const { result, unmount } = renderHook(() => useAnswer('whose?'));
    await act(settled);
    shown.push(result.current);
    unmount();
  }
  expect([shown, ask.mock.calls.length]).toEqual([[null, null, 'picture', 'picture'], 2]);
});

test('of large answers only the newest are remembered', async () => {
  const ask = vi.fn(async (_: number) => 'x'.repeat(11_000_000));
  const useAnswer = askedOnce(ask);
  const show = async (question: number) => {
    const { unmount } = renderHook(() => useAnswer(question));
    await act(settled);
    unmount();
  };
  for (const question of [1, 2, 3, 4, 5, 6, 7, 7, 3, 1]) await show(question);
  expect(ask.mock.calls.flat()).toEqual([1, 2, 3, 4, 5, 6, 7, 1]);
});

test("the loader never shows one server's rows beside another's id, nor those of a server that the tab has left", async () => {
  answerAsServer();
  const late = { a: lateAnswer(), b: lateAnswer() };
  let answer = async (id: string): Promise<any> => `rows of ${id}`;
  backEnd.answer('connection:list-bans', ({ connectionId }) => answer(connectionId));
  const seen = new Set<string>();
  const { result } = renderHook(() => {
    const loaded = useConnectionLoader((call) => call('connection:list-bans'));
    seen.add(`${loaded.connection.id}: ${loaded.data}`);
    return loaded;
  });
  const change = (...change: Parameters<typeof tabs>) =>
    act(async () => backEnd.emit('connection:on-connections-changed', tabs(...change)));
  await act(settled);
  answer = (id) => late[id as 'a' | 'b'].ask();
  act(() => void result.current.reload());
  await change('b');
  await act(async () => late.b.give('rows of b'));
  await act(async () => late.a.give('late rows of a'));
  expect([...seen]).toEqual(['null: undefined', 'a: undefined', 'a: rows of a', 'b: undefined', 'b: rows of b']);

  // Lost and found again it is the same server. Connected anew, the tab may show another one.
  const again = lateAnswer();
  answer = again.ask;
  await change('b', ['a', 'b'], 'reconnecting');
  await change('b');
  expect(result.current).toMatchObject({ data: 'rows of b', loading: true });
  act(() => {
    backEnd.emit('connection:on-connections-changed', tabs('b', ['a', 'b'], 'connecting', 2));
    backEnd.emit('connection:on-connections-changed', tabs('b', ['a', 'b'], 'connected', 2));
  });
  expect(result.current.data).toBeUndefined();
  const { call } = result.current.connection;
  act(() => backEnd.emit('connection:on-connections-changed', tabs('b', ['a', 'b'], 'connected', 3)));
  await call('connection:delete-ban', { banId: 7 });
  expect(backEnd.sent('connection:delete-ban')).toEqual([{ banId: 7, connectionId: 'b', visit: 2 }]);
});

test('another question drops what was loaded, also when its own answer fails', async () => {
  const answers: Record<string, () => Promise<unknown>> = {
    complaints: async () => 'complaints',
    inbox: () => Promise.reject(new Error('refused')),
  };
  const { result, rerender } = renderHook(({ of }) => useLoader(() => answers[of](), [of]), {
    initialProps: { of: 'complaints' },
  });
  await act(settled);
  answers.complaints = answers.inbox;
  await act(() => result.current.reload());
  expect(result.current).toMatchObject({ data: 'complaints', error: 'refused' });
  rerender({ of: 'inbox' });
  expect(result.current).toMatchObject({ data: undefined, loading: true });
  await act(settled);
  expect(result.current).toMatchObject({ data: undefined, error: 'refused', loading: false });
});

test('a pinned window takes the tree, the events and the end of its own connection, whichever is active', async () => {
  onTestFinished(() => void (location.hash = ''));
  location.hash = '#channel-edit?connectionId=b';
  answerAsServer();
  backEnd.answer('connection:get-tree', ({ connectionId }) => serverTree(channel(1, `first of ${connectionId}`)));
  closeWithPinnedConnection();
  const { result } = renderHook(() => ({ tree: useTree(), connection: useWindowConnection() }));
  await act(settled);
  const lobby = () => result.current.tree[0].children![0].name;
  expect([result.current.connection.id, lobby()]).toEqual(['b', 'first of b']);
  for (const connectionId of ['b', 'a', undefined])
    act(() => {
      const tree = serverTree(channel(1, `next of ${connectionId}`));
      backEnd.emit('connection:on-tree-changed', connectionId ? { connectionId, tree } : tree);
    });
  expect(lobby()).toBe('next of b');
  act(() => backEnd.emit('connection:on-state-changed', { connectionId: 'a', state: 'disconnected' }));
  act(() => backEnd.emit('connection:on-state-changed', { connectionId: 'b', state: 'reconnecting' }));
  expect(backEnd.windowOperations).toEqual([]);
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('a', ['a'])));
  expect(backEnd.windowOperations).toEqual(['close']);
});

test('with something unsent a pinned window outlives its connection, and goes on in their next tab at that server', async () => {
  onTestFinished(() => void (location.hash = ''));
  location.hash = '#channel-edit?connectionId=b';
  answerAsServer();
  closeWithPinnedConnection();
  const { result } = renderHook(() => ({
    connection: useWindowConnection(),
    text: useServerForm<string>(['channel', 'ch-1'], ''),
  }));
  const become = (...ids: string[]) =>
    act(async () => {
      const { connections, ...rest } = tabs('a', ids);
      const listed = connections.map((tab) => ({
        ...tab,
        address: 'cd'.includes(tab.id) ? 'b.test' : tab.address,
        identity: tab.id === 'd' ? 'second' : undefined,
      }));
      backEnd.emit('connection:on-connections-changed', { ...rest, connections: listed });
    });
  await become('a', 'b');
  act(() => result.current.text[1]('half'));
  await become('a', 'd'); // the same user's other identity
  const { visit } = result.current.connection;
  expect(result.current).toMatchObject({
    connection: { id: null, tab: { address: 'b.test' } },
    text: ['half', expect.anything(), ''],
  });
  expect([visit, backEnd.windowOperations]).toEqual([expect.stringMatching(/^b/), []]);
  await become('a', 'c');
  expect(result.current).toMatchObject({ connection: { id: 'c' }, text: ['half', expect.anything(), ''] });
  act(() => result.current.text[1](''));
  await become('a');
  expect(backEnd.windowOperations).toContain('close');
});

test('an action waits for the one before it, and a window that goes with its connection for both', async () => {
  onTestFinished(() => void (location.hash = ''));
  location.hash = '#channel-files?connectionId=b';
  document.title = 'Files: “Lobby”';
  const told: unknown[] = [];
  window.addEventListener(OUTCOME, (event) => told.push((event as CustomEvent).detail), { once: true });
  answerAsServer();
  closeWithPinnedConnection();
  const { result } = renderHook(() => useAction());
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('a', ['a', 'b'])));
  const [first, second] = [lateAnswer(), lateAnswer()];
  const next = vi.fn(second.ask);
  act(() => void result.current.run(first.ask));
  act(() => void result.current.run(next));
  expect(next).not.toHaveBeenCalled();
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('a', ['a'])));
  await act(async () => first.give(null));
  expect([next.mock.calls.length, result.current.busy, backEnd.windowOperations]).toEqual([1, true, []]);
  await act(async () => second.give(Promise.reject(new Error('song 18 was not uploaded'))));
  expect(told).toEqual(['Files: “Lobby” — song 18 was not uploaded']);
  expect(backEnd.windowOperations).toContain('close');
});

test('the "Cancel" of the next form in a window takes back nothing of the one before', async () => {
  const answer = lateAnswer();
  const { result, unmount } = renderHook(() => useAction('', { holdsWindow: true }));
  act(() => void result.current.run(answer.ask));
  unmount();
  await act(cancelWindow);
  expect(backEnd.sent('app:take-back')).toEqual([]);
  await act(async () => answer.give(null));
});

test('a window whose form is done goes only after the order of the form before it', async () => {
  const order = lateAnswer();
  const first = renderHook(() => useAction('', { holdsWindow: true }));
  act(() => void first.result.current.run(order.ask));
  first.unmount();
  const { result } = renderHook(() => useAction('', { holdsWindow: true }));
  await act(async () => {
    await result.current.run(async () => true);
    void result.current.leave();
  });
  expect([backEnd.sent('app:hide-current-window').length, backEnd.windowOperations]).toEqual([1, []]);
  await act(async () => order.give(null));
  expect(backEnd.windowOperations).toEqual(['close']);
});

test('a button has the focus again that it lost while it was disabled', async () => {
  const button = document.body.appendChild(document.createElement('button'));
  onTestFinished(() => button.remove());
  const { result } = renderHook(() => useAction());
  const answer = lateAnswer();
  button.focus();
  act(() => void result.current.run(answer.ask));
  button.blur();
  await act(async () => answer.give(null));
  expect(document.activeElement).toBe(button);
});

test('the field that was clicked while its form was closed has the keyboard after the answer', async () => {
  document.body.insertAdjacentHTML(
    'beforeend',
    '<fieldset><input><label>Password<input type="password"></label><input disabled></fieldset>',
  );
  const fields = document.body.lastElementChild as HTMLFieldSetElement;
  onTestFinished(() => fields.remove());
  const [name, password, grey] = fields.querySelectorAll('input');
  const { result } = renderHook(() => useAction());
  const answer = lateAnswer();
  name.focus();
  act(() => void result.current.run(answer.ask));
  name.blur();
  fields.disabled = true;
  for (const clicked of [password.parentElement!, grey])
    clicked.dispatchEvent(new Event('pointerdown', { bubbles: true }));
  fields.disabled = false;
  await act(async () => answer.give(null));
  expect(document.activeElement).toBe(password);
});

test('views share one question for a ping, and a slow server gets no second', async () => {
  await startConnected();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const questionsAfter = async (ms: number) => {
    await act(() => vi.advanceTimersByTimeAsync(ms));
    return backEnd.sent('connection:get-client-connection-info').length;
  };
  const answer = lateAnswer();
  backEnd.answer('connection:get-client-connection-info', answer.ask);
  const { result, unmount } = renderHook(() => [usePing(1), usePing(1)]);
  expect(await questionsAfter(20_000)).toBe(1);
  answer.give({ pingMs: 12.4 });
  expect(await questionsAfter(5000)).toBe(2);
  expect(result.current).toEqual([12.4, 12.4]);
  unmount();
  expect(await questionsAfter(20_000)).toBe(2);
});
