import { expect, onTestFinished, test, vi } from 'vitest';
import { orvaneInvoke } from '../bridge';
import { dropLettersWhileOpening } from './opening';

test('letters that are meant for a new window do nothing here, then or later', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  let heard = '';
  dropLettersWhileOpening();
  window.addEventListener('keydown', ({ key }) => (heard += key));
  const type = (keys: string) => {
    for (const key of keys)
      window.dispatchEvent(new KeyboardEvent('keydown', { key, code: key === ' ' ? 'Space' : '' }));
  };
  await orvaneInvoke('app:open-poke-received-window', {} as never);
  type('a');
  await orvaneInvoke('app:open-connect-window');
  type('b c');
  vi.advanceTimersByTime(1001);
  type('d');
  await orvaneInvoke('app:open-connect-window');
  window.dispatchEvent(new Event('focus'));
  type('e');
  await orvaneInvoke('app:open-connect-window');
  window.dispatchEvent(new Event('mousedown'));
  type('f');
  expect(heard).toBe('a def');
});
