import { expect, onTestFinished, test, vi } from 'vitest';
import { TREE_CACHE_KEY } from '../lib/settings';
import { client, homeTree } from '../testing/server';
import { cacheTreeSoon, readCachedTree } from './tree-cache';

test('the newest tree of the eight latest servers is kept, without what passes', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  for (let server = 1; server <= 9; server++) {
    cacheTreeSoon(`S${server}.test`, homeTree());
    cacheTreeSoon(`S${server}.test`, homeTree(client(3, `"Sam" ${server}`, ['away', 'recording'])));
    await vi.runAllTimersAsync();
  }
  expect(readCachedTree('s1.test')).toBeUndefined();
  for (const server of [2, 9])
    expect(readCachedTree(`s${server}.test`)).toEqual(homeTree(client(3, `"Sam" ${server}`, ['away'])));
});

test('a server that changes every second is stored at once, and then seldom', async () => {
  vi.useFakeTimers();
  const store = vi.spyOn(Storage.prototype, 'setItem');
  onTestFinished(() => void vi.useRealTimers());
  const people = Array.from({ length: 100 }, (_, at) => client(at + 10, `Somebody ${at}`));
  for (let second = 0; second < 3600; second++) {
    cacheTreeSoon('busy.test', homeTree(client(3, `Sam ${second}`), ...people));
    await vi.advanceTimersByTimeAsync(1000);
    if (second === 5) expect(readCachedTree('busy.test')).toBeDefined();
  }
  const written = store.mock.calls.filter(([key]) => key === TREE_CACHE_KEY).map(([, { length }]) => length);
  expect(written.length).toBeGreaterThan(1);
  expect(written.reduce((sum, length) => sum + length)).toBeLessThan(700_000);
});
