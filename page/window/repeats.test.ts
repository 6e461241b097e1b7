import { expect, onTestFinished, test, vi } from 'vitest';
import { keepRepeatsTogether } from './repeats';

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
