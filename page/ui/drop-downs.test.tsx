import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { beforeAll, expect, test, vi } from 'vitest';
import { drawDropDowns } from './drop-downs';
import { Select } from './fields';

const GROUPS = ['Server Admin', 'Guest', 'Slow mode', 'Server Query', 'Gulls'].map((label) => ({
  value: label,
  label,
}));
const chosen = vi.fn();

function Group() {
  const [group, setGroup] = useState('Slow mode');
  const change = (value: string) => (chosen(value), setGroup(value));
  return <Select label="Group" value={group} options={GROUPS} onChange={change} />;
}

beforeAll(drawDropDowns);

test.each([
  ['guest{Enter}', 'Guest'],
  ['server q{Enter}', 'Server Query'],
  ['gg{Enter}', 'Guest'],
  ['guesz{Enter}', 'Guest'],
  ['{ArrowDown} ', 'Server Query'],
  ['{End}{ArrowUp}{Home}{Enter}', 'Server Admin'],
  ['xyz{Enter}', undefined],
  ['{ArrowDown}{Escape}', undefined],
  ['{ArrowDown}{Tab}', undefined],
])('the keys %s in an open list choose %s', async (keys, group) => {
  chosen.mockClear();
  render(<Group />);
  const field = screen.getByRole('combobox');
  field.focus();
  await userEvent.keyboard(' ');
  expect(document.activeElement).toHaveProperty('textContent', 'Slow mode');
  await userEvent.keyboard(keys);
  expect(chosen.mock.calls.flat()).toEqual(group ? [group] : []);
  expect([screen.queryByRole('listbox'), document.activeElement]).toEqual([null, field]);
});
