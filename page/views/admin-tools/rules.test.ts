import { expect, test } from 'vitest';
import type { PermissionOverviewEntry } from '../../contract';
import { effectiveEntries } from './effective';
import { parseLogLine, passesFilter } from './log-lines';

test('a log line is taken apart, whatever its form', () => {
  const cases: [string, object][] = [
    [
      '[2024-05-01 12:00:00.123][warning] client — Zadi id=5 reason=x',
      { time: '2024-05-01 12:00:00.123', level: 'warn', event: 'client', actor: 'Zadi', rest: 'id=5 reason=x' },
    ],
    ['[2024-05-01 12:00:00][INFO] Ban a=1 b=2', { level: 'info', event: '', actor: 'Ban', rest: 'a=1 b=2' }],
    ['[2024-05-01 12:00:00][INFO] a=1 b=2', { actor: '', rest: 'a=1 b=2' }],
    ['[2024-05-01 12:00:00][NOTE] stop - the error', { level: 'error', event: 'stop', actor: 'the error', rest: '' }],
    ['a fatal line', { level: 'error', time: '', rest: 'a fatal line' }],
    ['terrors', { level: 'other' }],
  ];
  for (const [line, parts] of cases) expect(parseLogLine(line)).toMatchObject(parts);
  const levels = cases.map(([line]) => parseLogLine(line));
  expect(levels.filter((line) => passesFilter(line, 'warnings'))).toHaveLength(3);
  expect(levels.filter((line) => passesFilter(line, 'errors'))).toHaveLength(2);
});

test('of all that gives a permission, the right entry takes effect', () => {
  const entry = (type: number, value: number, more: Partial<PermissionOverviewEntry> = {}) => ({
    type,
    value,
    id1: type === 1 ? 9 : 5,
    id2: type === 4 ? 9 : 0,
    permissionId: 1,
    negated: false,
    skip: false,
    granted: false,
    ...more,
  });
  const negated = { negated: true };
  const skip = { skip: true };
  const cases: [string, PermissionOverviewEntry[], number][] = [
    ['the strongest group', [entry(0, 5), entry(0, 7)], 7],
    ['without limit', [entry(0, -1), entry(0, 75)], -1],
    ['the weakest negated group', [entry(0, 5, negated), entry(0, 2, negated), entry(0, 99)], 2],
    ['no limit is never the weakest', [entry(0, -1, negated), entry(0, 5, negated)], 5],
    ['the client before its groups', [entry(0, 7), entry(1, 3)], 3],
    ['the channel group before both', [entry(0, 7), entry(1, 3), entry(2, 4), entry(3, 1)], 1],
    ['unless a group skips it', [entry(0, 7, skip), entry(3, 1)], 7],
    ['which a client without skip undoes', [entry(0, 7, skip), entry(1, 3), entry(3, 1)], 1],
    ['the client in this channel before all', [entry(3, 1), entry(4, 8)], 8],
    ['whoever may skip channel groups', [entry(0, 7), entry(3, 1), entry(1, 1, { permissionId: 2 })], 7],
  ];
  for (const [rule, entries, value] of cases) {
    const subject = { clientDatabaseId: 9, channelId: 5, skipPermissionId: 2 };
    const winners = [...effectiveEntries(entries, subject)].filter(({ permissionId }) => permissionId === 1);
    expect(
      winners.map((winner) => winner.value),
      rule,
    ).toEqual([value]);
  }
});
