import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useTimeStamp } from './time-stamps';

test('time stamps age together, but not while the user types', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time));
  const written = Date.now();
  const { result } = renderHook(() => useTimeStamp(written));
  const fresh = result.current;
  await pass(9_900);
  const later = renderHook(() => useTimeStamp(written + 1000));
  expect(later.result.current).toBe(fresh);
  window.dispatchEvent(new KeyboardEvent('keydown'));
  await pass(500);
  expect(result.current).toBe(fresh);
  await pass(500);
  expect(result.current).toContain('10');
  expect(later.result.current).toBe(fresh);
});
