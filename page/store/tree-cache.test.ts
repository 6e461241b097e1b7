import { expect, onTestFinished, test, vi } from 'vitest';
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
