import { expect, test, vi } from 'vitest';
import { keepFirstLetters } from './first-letters';

test('what is typed before the form stands comes into its first field, before the next letter', () => {
  const press = (key: string) => window.dispatchEvent(new KeyboardEvent('keydown', { key }));
  const insert = (document.execCommand = vi.fn());
  keepFirstLetters();
  for (const key of ['Shift', 'v', 'o', 'x', 'Backspace', 'i']) press(key);
  expect(insert).not.toHaveBeenCalled();
  document.body.innerHTML = '<input>';
  document.querySelector('input')!.focus();
  press('c');
  press('e');
  expect(insert.mock.calls).toEqual([['insertText', false, 'voi']]);
});
