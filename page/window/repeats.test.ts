import { expect, onTestFinished, test, vi } from 'vitest';
import { keepRepeatsTogether } from './repeats';
import { onTold } from './tell';

keepRepeatsTogether();

const CLICK = ['mousedown', 'click'];
const mouse = (target: Element, types: string[], detail: number) =>
  types.forEach((type) => target.dispatchEvent(new MouseEvent(type, { detail, bubbles: true })));
const enter = (target: Element, repeat: boolean) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat, bubbles: true }));

test('the rest of a double click or a held Enter does nothing to what a dialog has uncovered or covered', () => {
  document.body.innerHTML = '<p>channel</p><div role="dialog"><button>OK</button></div>';
  onTestFinished(() => void (document.body.innerHTML = ''));
  const [channel, ok] = [document.querySelector('p')!, document.querySelector('button')!];
  const did = vi.fn();
  for (const target of [channel, ok]) {
    for (const type of [...CLICK, 'dblclick', 'keydown']) target.addEventListener(type, did);
  }
  for (const [first, then] of [
    [ok, channel],
    [channel, ok],
  ]) {
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab' }));
    mouse(first, CLICK, 1);
    enter(first, false);
    expect(did).toHaveBeenCalledTimes(3);
    mouse(then, [...CLICK, 'dblclick'], 2);
    enter(then, true);
    enter(then, false); // a trembling hand
    expect(did).toHaveBeenCalledTimes(3);
    mouse(first, [...CLICK, 'dblclick'], 2);
    enter(first, true);
    expect(did).toHaveBeenCalledTimes(7);
    did.mockClear();
  }
});

test.each([
  ['a button', 'mousedown'],
  ['one that waits for an answer', 'pointerdown'],
])('nor does it for half a second after %s has closed a window that had the keyboard', async (_, lastPress) => {
  const others = new BroadcastChannel('orvane.windows');
  onTestFinished(() => others.close());
  const told = vi.fn();
  others.onmessage = ({ data }) => told(data);
  const did = vi.fn();
  for (const type of [...CLICK, 'keydown']) document.body.addEventListener(type, did);
  const press = (screenX: number) => {
    for (const type of CLICK) document.body.dispatchEvent(new MouseEvent(type, { screenX, detail: 1, bubbles: true }));
    enter(document.body, false);
  };
  press(300);
  document.body.dispatchEvent(new MouseEvent(lastPress, { screenX: 100, bubbles: true }));
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false); // a window behind others
  window.dispatchEvent(new Event('pagehide'));
  hasFocus.mockReturnValue(true);
  window.dispatchEvent(new Event('pagehide'));
  await vi.waitFor(() => expect(told).toHaveBeenCalled());
  expect(told).toHaveBeenCalledOnce();
  const [{ topic: name, value }] = told.mock.calls[0];
  for (const [ago, x, expected] of [
    [100, 100, 0],
    [100, 200, 2],
    [600, 100, 3],
  ]) {
    did.mockClear();
    const heard = new Promise<void>((resolve) => {
      const stop = onTold({ name }, () => {
        stop();
        press(x);
        resolve();
      });
    });
    others.postMessage({
      topic: name,
      value: { ...value, clickedAt: value.clickedAt - ago, enteredAt: value.enteredAt - ago },
    });
    await heard;
    expect(did).toHaveBeenCalledTimes(expected);
  }
});
