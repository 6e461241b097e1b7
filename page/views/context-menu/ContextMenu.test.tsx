import { act, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, onTestFinished, test, vi } from 'vitest';
import { orvaneInvoke } from '../../bridge';
import type { MenuItem } from '../../contract/context-menu';
import { besideEntry } from '../../ui/placement';
import { ContextMenuHost } from './ContextMenu';

const separator: MenuItem = { type: 'separator' };
const items: MenuItem[] = [
  separator,
  { id: 'a', label: 'A' },
  separator,
  { id: 'nameless' },
  separator,
  { id: 'off', label: 'Off', enabled: false },
  { label: 'More', submenu: [{ id: 'inner', label: 'Inner' }] },
  separator,
];

function show() {
  let answer!: Promise<string | null>;
  act(() => void (answer = orvaneInvoke('context-menu:show', { items })));
  return answer;
}

test.each([
  ['{ArrowDown}{Enter}', 'a'],
  ['{ArrowDown}{ArrowDown}{ArrowRight}{ArrowDown} ', 'inner'],
  ['{ArrowUp}{Enter}{Escape}{ArrowDown}{Enter}', 'a'],
  ['{End}{ArrowRight}{Escape}{Home}{Enter}', 'a'],
  ['{Enter}{Escape}', null],
  ['{ArrowUp}{Enter}{Tab}', null],
])('the keys %s answer %s', async (keys, id) => {
  render(<ContextMenuHost />);
  const answer = show();
  await userEvent.keyboard(keys);
  expect(await answer).toBe(id);
  expect(screen.queryByRole('menu')).toBeNull();
});

test('the active entry has the focus, which returns from a submenu and afterwards to where it was', async () => {
  render(
    <>
      <button autoFocus>before</button>
      <ContextMenuHost />
    </>,
  );
  const answer = show();
  const focused: (string | null)[] = [];
  for (const keys of ['{ArrowDown}', '{ArrowDown}', '{ArrowRight}{ArrowDown}', '{Escape}', '{Escape}']) {
    await userEvent.keyboard(keys);
    focused.push(document.activeElement!.textContent);
  }
  expect(focused).toEqual(['A', 'More›', 'Inner', 'More›', 'before']);
  await answer;
});

test('an open submenu takes what becomes known later', async () => {
  render(<ContextMenuHost />);
  const menu = (...labels: string[]): MenuItem[] => [
    { id: 'a', label: 'A' },
    { id: 'more', label: 'More', submenu: labels.map((label) => ({ id: label, label })) },
  ];
  let renew!: (items: MenuItem[]) => void;
  let answer!: Promise<string | null>;
  const request = { items: menu('Inner'), follow: (show: typeof renew) => void (renew = show) };
  act(() => void (answer = orvaneInvoke('context-menu:show', request)));
  await userEvent.keyboard('{ArrowUp}{ArrowRight}{ArrowDown}');
  act(() => renew(menu('First', 'Inner', 'Late')));
  expect(document.activeElement!.textContent).toBe('Inner');
  await userEvent.keyboard('{ArrowDown}{Enter}');
  expect(await answer).toBe('Late');
});

test('from right to left, the left arrow key leads into a submenu', async () => {
  onTestFinished(() => void (document.dir = ''));
  document.dir = 'rtl';
  render(<ContextMenuHost />);
  const answer = show();
  await userEvent.keyboard('{ArrowUp}{ArrowRight}{ArrowLeft}{ArrowDown}{Enter}');
  expect(await answer).toBe('inner');
});

test('a new menu dismisses the old one, and the pointer picks only what is enabled', async () => {
  render(<ContextMenuHost />);
  const [first, second] = [show(), show()];
  expect(await first).toBeNull();
  expect([...screen.getByRole('menu').children].map((row) => row.textContent)).toEqual(['A', '', 'Off', 'More›']);
  await userEvent.click(screen.getByText('Off'));
  await userEvent.hover(screen.getByText('More'));
  await userEvent.click(screen.getByText('Inner'));
  expect(await second).toBe('inner');
});

test('a submenu stays open while the pointer crosses other entries on its way there', async () => {
  render(<ContextMenuHost />);
  const answer = show();
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(200, 0, 100, 100));
  const moveTo = (name: string, clientX: number) => {
    fireEvent.mouseEnter(screen.getByText(name).closest('[role=menuitem]')!, { clientX });
    fireEvent.mouseMove(screen.getByText(name), { clientX });
  };
  moveTo('More', 50);
  moveTo('A', 60);
  await userEvent.click(screen.getByText('Inner'));
  expect(await answer).toBe('inner');
  const again = show();
  moveTo('More', 50);
  moveTo('A', 40);
  expect(screen.queryByText('Inner')).toBeNull();
  fireEvent.keyDown(window, { key: 'Escape' });
  expect(await again).toBeNull();
});

test.each([
  [20, 100],
  [560, 100],
  [300, 900],
])(
  'in a narrow window no submenu lies over its entry, whose click would pick from it (at %i px, %i px high)',
  (y, size) => {
    vi.stubGlobal('innerWidth', 340);
    vi.stubGlobal('innerHeight', 620);
    onTestFinished(() => void vi.unstubAllGlobals());
    const { left, top, height } = besideEntry(new DOMRect(100, y, 230, 30), { width: 220, height: size });
    expect(top + height! <= y || top >= y + 30).toBe(true);
    expect([left >= 4, left + 220 <= 336, top >= 4, top + height! <= 616]).toEqual([true, true, true, true]);
  },
);

test('in a narrow window the way down a menu leads past submenus, which a click opens', async () => {
  vi.stubGlobal('innerWidth', 340);
  onTestFinished(() => void vi.unstubAllGlobals());
  render(<ContextMenuHost />);
  const answer = show();
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(90, 100, 230, 30));
  await userEvent.hover(screen.getByText('More'));
  expect(screen.queryByText('Inner')).toBeNull();
  await userEvent.click(screen.getByText('More'));
  await userEvent.click(screen.getByText('Inner'));
  expect(await answer).toBe('inner');
});
