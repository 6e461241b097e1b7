import { expect, test, vi } from 'vitest';
import { keepAim } from './aim';

let report = (_top: number) => {};
class Watcher {
  constructor(tell: (changes: { boundingClientRect: DOMRect }[]) => void) {
    report = (top) => tell([{ boundingClientRect: place(top) }]);
  }
  observe = () => report(0);
  disconnect() {}
}
const place = (top: number) => ({ left: 0, right: 80, top, bottom: top + 20 }) as DOMRect;

test('a click means what stood under the pointer until just now, and not who has taken its place', async () => {
  vi.stubGlobal('IntersectionObserver', Watcher);
  const now = vi.spyOn(performance, 'now');
  document.body.innerHTML = '<button>Kim</button><button>Lee</button>';
  const [kim, lee] = document.querySelectorAll('button');
  kim.getBoundingClientRect = lee.getBoundingClientRect = () => place(0);
  const pressed = vi.fn();
  for (const button of [kim, lee]) button.addEventListener('click', () => pressed(button.innerHTML));
  keepAim(document);

  const at = { clientX: 10, clientY: 10, bubbles: true, cancelable: true };
  const aim = () => {
    document.body.dispatchEvent(new MouseEvent('pointerover', { ...at, clientY: 90 }));
    now.mockReturnValue(10_000);
    kim.dispatchEvent(new MouseEvent('pointerover', at));
  };
  const click = (button: Element, detail = 1, clientY = 10) => {
    button.dispatchEvent(new MouseEvent('pointerover', { ...at, clientY }));
    button.dispatchEvent(new MouseEvent('click', { ...at, clientY, detail }));
    return pressed.mock.calls.splice(0).flat().join();
  };
  const moves = () => report(40);
  const covered = () => document.body.append(document.createElement('div'));
  const scroll = () => document.body.dispatchEvent(new WheelEvent('wheel', at));

  for (const [happens, wait, press, acts] of [
    [[moves], 300, () => click(lee), ''],
    [[moves], 600, () => click(lee), 'Lee'],
    [[moves], 300, () => click(kim), 'Kim'],
    [[moves], 300, () => click(lee, 1, 50), 'Lee'], // beside the old place
    [[moves], 300, () => click(lee, 0), 'Lee'], // with a key
    [[moves, scroll], 300, () => click(lee), 'Lee'],
    [[() => click(kim), moves], 300, () => click(lee), 'Lee'], // the user's own doing
    [[covered], 300, () => click(lee), ''],
    [[], 300, () => click(lee), 'Lee'],
  ] as const) {
    aim();
    for (const step of happens) step();
    await Promise.resolve(); // what is laid over the page is told then
    now.mockReturnValue(10_000 + wait);
    expect(press()).toBe(acts);
  }
});
