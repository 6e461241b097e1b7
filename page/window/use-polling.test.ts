import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { lateAnswer } from '../testing/server';
import { usePolling } from './use-polling';

test('what is shown counts as out of date while the next answer is overdue', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answers = [lateAnswer(), lateAnswer()];
  let asked = 0;
  const { result } = renderHook(() => usePolling('figures', () => answers[asked++].ask() as Promise<number>, 1000));
  await act(async () => answers[0].give(1));
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(result.current).toEqual({ data: 1, error: '' });
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(result.current).toEqual({ data: 1, error: '', isLate: true });
  await act(async () => answers[1].give(1));
  expect(result.current).toEqual({ data: 1, error: '' });
});
