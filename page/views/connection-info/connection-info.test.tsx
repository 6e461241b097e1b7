import { act, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { answerAsServer, tabs } from '../../testing/server';
import { showWindow } from '../../testing/views';
import ClientConnectionWindow from './ClientConnectionWindow';
import { pingScale, qualityOf, withSample, writtenBytes, writtenClock, writtenCount } from './figures';

test.each([
  [79, 0.9, 'good'],
  [80, 0, 'fair'],
  [159, 4.9, 'fair'],
  [160, 0, 'poor'],
  [20, NaN, 'good'],
])('%d ms with %d %% lost is %s', (ping, loss, quality) => expect(qualityOf({ ping, loss })).toBe(quality));

test('figures are written short', () => {
  const scales = [100, 4400].map((ping) => pingScale([{ ping, loss: 0 }]));
  expect([...scales, writtenBytes(1536), writtenCount(999), writtenCount(1234)]).toEqual([
    150,
    6000,
    '1,50 KiB',
    '999',
    '1,23 k',
  ]);
  expect([3_725_000, 65_000].map(writtenClock)).toEqual(['1:02:05', '01:05']);
  const many = Array.from({ length: 61 }, (_, ping) => ({ ping, loss: 0 }));
  expect(many.reduce(withSample, [])).toHaveLength(60);
});

test('a failed question leaves the figures, and the window goes with its connection', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(() => void (location.hash = ''));
  location.hash = '#dialog/client-connection-info?clientId=2&nickname=Kim';
  answerAsServer();
  const group = { packetLossTotalPercent: 0, packetLossIncomingPercent: 0, packetLossOutgoingPercent: 0 };
  const stats = { total: group, speech: group, keepalive: group, control: group };
  const times = { connectedTimeMs: 65_000, idleTimeMs: 0, pingDeviationMs: 1 };
  const answer = { clientId: 2, nickname: 'Kim', address: '', pingMs: 20, ...times, ...stats };
  backEnd.answer('connection:get-client-connection-info', answer);
  showWindow(<ClientConnectionWindow />);
  await act(() => vi.advanceTimersByTimeAsync(10));
  expect(screen.queryAllByText('Hidden')).toHaveLength(1);
  backEnd.answer('connection:get-client-connection-info', () => Promise.reject(new Error('refused')));
  await act(() => vi.advanceTimersByTimeAsync(2100));
  expect([screen.queryByText('refused'), screen.queryByText('01:05')]).not.toContain(null);
  expect(backEnd.windowOperations).toEqual([]);
  await act(async () => backEnd.emit('connection:on-connections-changed', tabs('a', ['a'], 'reconnecting')));
  expect(backEnd.windowOperations).toContain('close');
});
