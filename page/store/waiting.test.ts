import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { orderedSender } from '../lib/ordered-sender';
import { backEnd } from '../testing/backEnd';
import { lateAnswer, settled, startConnected, tabs } from '../testing/server';
import { useConnectionLoader } from './connection-loader';
import { usePing } from './ping';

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

test("the loader never shows one server's rows beside another's id", async () => {
  await startConnected();
  const late = { a: lateAnswer(), b: lateAnswer() };
  let load = async (id: string): Promise<unknown> => `rows of ${id}`;
  const seen = new Set<string>();
  const { result } = renderHook(() => {
    const loaded = useConnectionLoader((id) => load(id));
    seen.add(`${loaded.connectionId}: ${loaded.data}`);
    return loaded;
  });
  await act(settled);
  load = (id) => late[id as 'a' | 'b'].ask();
  act(() => void result.current.reload());
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('b')));
  await act(async () => late.b.give('rows of b'));
  await act(async () => late.a.give('late rows of a'));
  expect([...seen]).toEqual(['a: undefined', 'a: rows of a', 'b: undefined', 'b: rows of b']);
  expect(result.current.data).toBe('rows of b');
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
  expect(result.current).toEqual([12, 12]);
  unmount();
  expect(await questionsAfter(20_000)).toBe(2);
});
