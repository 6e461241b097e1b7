import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { formatDate } from '../../ui/texts';
import { formatTime, useTimeStamp } from './time-stamps';

test('time stamps age together, but not while the user types', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time));
  const written = Date.now();
  const { result } = renderHook(() => useTimeStamp(written));
  const others = Array.from({ length: 30 }, () => renderHook(() => useTimeStamp(written)));
  const fresh = result.current;
  await pass(9_900);
  const later = renderHook(() => useTimeStamp(written + 1000));
  expect(later.result.current).toBe(fresh);
  const type = () => window.dispatchEvent(new KeyboardEvent('keydown'));
  type();
  await pass(500);
  expect(result.current).toBe(fresh);
  await pass(230);
  type();
  await pass(270);
  expect(result.current).toContain('10');
  for (const other of others) expect(other.result.current).toBe(result.current);
  expect(later.result.current).toBe(fresh);

  await pass(60_000);
  vi.setSystemTime(Date.now() - 3_600_000); // it was an hour ahead
  const sinceThen = renderHook(() => useTimeStamp(written - 3_600_000 + 71_000));
  await pass(200_000);
  expect(sinceThen.result.current).toContain('3');
});

test('times follow the computer into another time zone', () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const noon = Date.UTC(2026, 0, 5, 12);
  for (const [zone, hour] of [
    ['Europe/Berlin', /\b0?1:00|13:00/],
    ['Asia/Tokyo', /\b0?9:00|21:00/],
  ] as const) {
    vi.stubEnv('TZ', zone);
    expect(formatTime(noon, noon + 7_200_000)).toMatch(hour);
    expect(formatDate(noon)).toMatch(hour);
  }
});
