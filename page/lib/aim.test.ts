import { expect, test, vi } from 'vitest';
import { keepAim } from './aim';

let report = () => {};
class Watcher {
  constructor(tell: () => void) {
    report = tell;
  }
  observe() {}
  disconnect() {}
}
const place = (top: number) => ({ left: 0, right: 80, top, bottom: top + 20 }) as DOMRect;

test('a click means what stood under the pointer until just now, and not who has taken its place', async () => {
  vi.stubGlobal('IntersectionObserver', Watcher);
  const now = vi.spyOn(performance, 'now');
  let time = 0;
  const pass = (ms: number) => now.mockReturnValue((time += ms));
  document.body.innerHTML = '<button>Kim</button><button>Lee</button><ul><li>Ann</li><li>Bob</li></ul>';
  const all = [...document.querySelectorAll('button, li')];
  const [kim, lee, ann, bob] = all;
  const pressed = vi.fn();
  let moved: Element | undefined;
  let away = 40;
  for (const one of all) {
    one.getBoundingClientRect = () => place(one === moved ? away : 0);
    one.addEventListener('click', () => pressed(one.innerHTML));
    one.addEventListener('dblclick', () => pressed('opened'));
  }
  keepAim(document);

  const at = { clientX: 10, clientY: 10, bubbles: true, cancelable: true };
  const aim = (target: Element) => {
    document.body.dispatchEvent(new MouseEvent('pointerover', { ...at, clientY: 90 }));
    moved = undefined;
    all.forEach((one) => one.classList.toggle('aimed', one === target));
    pass(10_000);
    target.dispatchEvent(new MouseEvent('pointerover', at));
  };
  const click = (button: Element, detail = 1, clientY = 10) => {
    const types = detail > 0 ? ['pointerover', 'mousedown', 'click'] : ['click'];
    for (const type of types) button.dispatchEvent(new MouseEvent(type, { ...at, clientY, detail }));
    return pressed.mock.calls.splice(0).flat().join();
  };
  const doubleClick = (row: Element) => {
    const chosen = click(row);
    pass(300);
    const again = click(row, 2);
    row.dispatchEvent(new MouseEvent('dblclick', { ...at, detail: 2 }));
    return [chosen, again, ...pressed.mock.calls.splice(0)].join();
  };
  const movesUntold = () => void (moved = document.querySelector('.aimed')!);
  const moves = () => {
    movesUntold();
    report();
  };
  const movesOnLater = () => {
    pass(600);
    away += 20;
  };
  const covered = () => document.body.append(document.createElement('div'));
  const scroll = () => document.body.dispatchEvent(new WheelEvent('wheel', at));
  const rightClick = () => kim.dispatchEvent(new MouseEvent('contextmenu', at));
  const press = (repeat = false) => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', repeat }));
  const hold = () => press(true);
  const stir = () => kim.dispatchEvent(new MouseEvent('pointerover', at)); // no hand is still

  for (const [happens, wait, choose, acts] of [
    [[moves], 300, () => click(lee), ''],
    [[movesUntold], 300, () => click(lee), ''], // a busy page hears of it late
    [[moves], 600, () => click(lee), 'Lee'],
    [[moves, movesOnLater], 0, () => click(lee), 'Lee'],
    [[moves], 300, () => click(kim), 'Kim'],
    [[moves], 300, () => click(lee, 1, 50), 'Lee'], // beside the old place
    [[moves], 300, () => click(lee, 0), 'Lee'], // with a key
    [[moves, scroll], 300, () => click(lee), 'Lee'],
    [[() => click(kim), stir, moves], 300, () => click(lee), 'Lee'], // the user's own doing
    [[rightClick, stir, covered], 300, () => click(lee), 'Lee'],
    [[press, stir, moves], 300, () => click(lee), 'Lee'],
    [[hold, stir, moves], 300, () => click(lee), ''],
    [[covered], 300, () => click(lee), ''],
    [[], 300, () => click(lee), 'Lee'],
  ] as const) {
    aim(kim);
    for (const step of happens) step();
    await Promise.resolve(); // what is laid over the page is told then
    pass(wait);
    expect(choose()).toBe(acts);
  }

  for (const [happens, acts] of [
    [moves, 'Bob,Bob'], // only chosen
    [scroll, 'Bob,Bob,opened'],
  ] as const) {
    aim(ann);
    happens();
    pass(300);
    expect(doubleClick(bob)).toBe(acts);
  }
});
