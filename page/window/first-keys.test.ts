import { expect, onTestFinished, test, vi } from 'vitest';
import { keepFirstKeys, passKeysAhead, typeAhead } from './first-keys';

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

test('where the desktop gives the new window no keyboard, the keys come back', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  const heard: string[] = [];
  passKeysAhead();
  window.addEventListener('keydown', ({ key }) => heard.push(key));
  document.body.innerHTML = '';
  await typeAhead(Promise.resolve());
  const press = (key: string) => document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  [' ', 'm', ' '].forEach(press);
  expect(heard).toEqual([' ']); // who holds it talks; behind a letter it belongs to the text
  vi.advanceTimersByTime(2000);
  press('n');
  expect(heard).toEqual([' ', 'm', ' ', 'n']);
});
