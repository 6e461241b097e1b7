import { act, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { I18nProvider, setLocale } from '../../i18n';
import { backEnd } from '../../testing/backEnd';
import ClientLogWindow from './ClientLogWindow';
import { countOf, filtered, parseLog, written } from './lines';

const LOG = [
  'started',
  '[2026-01-02 10:11:12.345] [WARNING] disk slow',
  '[2026-01-02 10:11:13] [ERROR] it broke',
  '  at line 3',
  '[2026-01-02 10:11:14] [INFO] and went on',
  '',
].join('\r\n');

test('lines have levels, which their continuations share', () => {
  const lines = parseLog(LOG);
  expect(lines.map(({ level }) => level)).toEqual(['OTHER', 'WARN', 'ERROR', 'ERROR', 'INFO']);
  expect([countOf(lines, 'WARN'), countOf(lines, 'ERROR')]).toEqual([1, 1]);
  expect(written(filtered(lines, 'error', ''))).toBe('[2026-01-02 10:11:13] [ERROR] it broke\n  at line 3');
  expect(filtered(lines, 'warn', 'SLOW')).toHaveLength(1);
});

test('it follows the file, and a slow answer is waited for', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  backEnd.answer('app:list-client-logs', { files: [{ name: 'a.log', size: 9, modified: 1, current: true }] });
  const read = (text: string) => ({ name: 'a.log', size: text.length, lines: 1, text, truncated: false });
  backEnd.answer('app:read-client-log', read('first'));
  setLocale('en');
  render(<ClientLogWindow />, { wrapper: I18nProvider });
  await act(() => vi.advanceTimersByTimeAsync(10));
  expect(screen.queryByText('first')).not.toBeNull();
  let answer = () => {};
  backEnd.answer('app:read-client-log', () => new Promise((done) => (answer = () => done(read('second one')))));
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(backEnd.sent('app:read-client-log')).toHaveLength(2);
  answer();
  await act(() => vi.advanceTimersByTimeAsync(10));
  expect(screen.queryByText('second one')).not.toBeNull();
});
