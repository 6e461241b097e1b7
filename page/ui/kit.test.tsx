import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { formatBytes, initials, List, SIZE_RULES, Tabs } from '.';

test.each([
  ['Zire Rize Dizav', {}, 'ZR'],
  ['anna', {}, 'AN'],
  ['anna', { ofOneWord: 1 }, 'A'],
  [' ', {}, '?'],
  ['😀 smile', {}, '😀S'],
  ['[AFK] John Doe', { nickname: true }, 'JD'],
  ['x_y', { nickname: true }, 'XY'],
  ['[AFK]', { nickname: true }, '[A'],
] as const)('initials of "%s" with %o', (name, rule, expected) => expect(initials(name, rule)).toBe(expected));

test.each([
  [1023, 'plain', '1023 B'],
  [2 ** 31, 'plain', '2048.0 MB'],
  [1536, 'traffic', '1.50 KiB'],
  [0, 'traffic', '0 Bytes'],
  [NaN, 'traffic', '—'],
  [10_240, 'download', '10 KB'],
  [15_360, 'file', '15.0 KiB'],
  [0, 'file', '—'],
] as const)('%d bytes as %s', (bytes, rule, expected) => expect(formatBytes(bytes, SIZE_RULES[rule])).toBe(expected));

test('tabs and lists are one stop each and follow the arrow keys', async () => {
  const [close, open] = [vi.fn(), vi.fn()];
  function Both() {
    const [tab, setTab] = useState('a');
    const [row, setRow] = useState<string | null>(null);
    const tabs = ['a', 'b', 'c'].map((id) => ({
      id,
      label: id,
      close: id === 'b' ? { label: 'close', run: close } : undefined,
    }));
    return (
      <>
        <Tabs label="tabs" tabs={tabs} value={tab} onChange={setTab} />
        <List label="list" items={['x', 'y']} idOf={String} selectedId={row} onSelect={setRow} onOpen={open}>
          {String}
        </List>
      </>
    );
  }
  render(<Both />);
  await userEvent.keyboard('{Tab}{ArrowRight}{Delete}{End}{Tab}{ArrowDown}{ArrowDown}{ArrowDown}{Enter}');
  expect(screen.getByRole('tab', { selected: true }).textContent).toBe('c');
  expect(close).toHaveBeenCalledOnce();
  expect(open.mock.calls).toEqual([['y']]);
});
