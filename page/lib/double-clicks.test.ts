import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { keepDoubleClicksTogether } from './double-clicks';

test('a double click that closes a dialog does nothing to what lies beneath, and the next one counts', async () => {
  keepDoubleClicksTogether();
  document.body.innerHTML = '<p>channel</p><div role="dialog"><button>OK</button></div>';
  const [channel, ok] = [document.querySelector('p')!, document.querySelector('button')!];
  const entered = vi.fn();
  for (const type of ['mousedown', 'click', 'dblclick']) channel.addEventListener(type, entered);
  ok.addEventListener('click', () => document.querySelector('[role=dialog]')!.remove());
  // The count of clicks goes on, wherever the pointer's target is by then.
  await userEvent.pointer([{ keys: '[MouseLeft]', target: ok }]);
  for (const type of ['mousedown', 'click', 'dblclick']) {
    channel.dispatchEvent(new MouseEvent(type, { detail: 2, bubbles: true }));
  }
  expect(entered).not.toHaveBeenCalled();
  await userEvent.dblClick(channel);
  expect(entered).toHaveBeenCalledTimes(5);
});
