import { expect, test, vi } from 'vitest';
import { keepFirstKeys } from './first-keys';

test('what is pressed before the form stands is done there in its order, before the next letter', () => {
  const press = (key: string) => window.dispatchEvent(new KeyboardEvent('keydown', { key }));
  const done: string[] = [];
  document.execCommand = vi.fn((command, _, text) => {
    done.push(`${(document.activeElement as HTMLInputElement).name} ${text ?? command}`);
    return true;
  });
  keepFirstKeys();
  for (const key of ['Shift', 'v', 'o', 'Backspace', 'Tab', 'k', 'Enter']) press(key);
  expect(done).toEqual([]);
  document.body.innerHTML = '<form><input name="address"><input name="password"></form>';
  const form = document.querySelector('form')!;
  form.requestSubmit = () => void done.push('sent');
  form.querySelector('input')!.focus();
  press('c');
  press('e');
  expect(done).toEqual(['address v', 'address o', 'address delete', 'password k', 'sent']);
});
