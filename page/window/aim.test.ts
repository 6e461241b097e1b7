import { expect, test, vi } from 'vitest';
import { keepAim } from './aim';

vi.mock('./renderer-errors');

let report = () => {};
class Watcher {
  constructor(tell: () => void) {
    report = tell;
  }
  observe() {}
  disconnect() {}
}
vi.stubGlobal('IntersectionObserver', Watcher);
keepAim();
const place = (top: number) => ({ left: 0, right: 80, top, bottom: top + 20 }) as DOMRect;

test('a double click opens the row on which it began, and none that has only just come under the pointer', () => {
  const now = vi.spyOn(performance, 'now');
  let time = 0;
  const pass = (ms: number) => now.mockReturnValue((time += ms));
  document.body.innerHTML = '<ul><li>Ann</li><li>Bob</li><li>Cem</li></ul>';
  const rows = [...document.querySelectorAll('li')];
  const [ann, bob, cem] = rows;
  let order: Element[];
  const opened = vi.fn();
  for (const row of rows) {
    row.getBoundingClientRect = () => place(20 * order.indexOf(row));
    row.addEventListener('dblclick', () => opened(row.innerHTML));
  }
  document.elementFromPoint = (_, y) => order[Math.floor(y / 20)] ?? null;

  const fire = (type: string, clientY: number, detail = 0) =>
    order[Math.floor(clientY / 20)].dispatchEvent(new MouseEvent(type, { clientX: 5, clientY, detail, bubbles: true }));
  const leaves = (row: Element) => () => {
    order = order.filter((other) => other !== row);
  };
  const leavesSeen = (row: Element) => () => {
    leaves(row)();
    report();
  };
  const scroll = () => document.body.dispatchEvent(new WheelEvent('wheel', { bubbles: true }));
  const press = () => window.dispatchEvent(new KeyboardEvent('keydown'));
  const tremble = () => fire('pointerover', 6);
  const wait = () => pass(600);
  const goOn = () => fire('pointerover', 25);
  const click = () => fire('mousedown', 5, 1);

  for (const [steps, y, opens] of [
    [[], 5, 'Ann'],
    [[leavesSeen(ann)], 5, ''],
    [[leaves(ann)], 5, ''], // a busy page hears of it late
    [[leavesSeen(ann), tremble], 5, ''],
    [[leavesSeen(ann), wait], 5, 'Bob'],
    [[leavesSeen(ann), wait, leavesSeen(bob)], 5, ''],
    [[leavesSeen(cem)], 5, 'Ann'],
    [[leavesSeen(ann), goOn], 25, 'Cem'],
    [[click, goOn], 25, 'Bob'], // right after a click on another row
    [[scroll, leavesSeen(ann)], 5, 'Bob'], // the user's own doing
    [[press, leavesSeen(ann)], 5, 'Bob'],
  ] as const) {
    order = [...rows];
    fire('pointerover', 45);
    fire('pointerover', 5);
    pass(10_000);
    for (const step of steps) step();
    pass(300);
    fire('mousedown', y, 1);
    fire('mousedown', y, 2);
    fire('dblclick', y, 2);
    expect(opened.mock.calls.splice(0).join()).toBe(opens);
  }

  order = [...rows];
  fire('pointerover', 5);
  fire('mousedown', 5, 1);
  leavesSeen(ann)();
  fire('mousedown', 5, 2);
  fire('dblclick', 5, 2);
  expect(opened).not.toHaveBeenCalled();
});

test('a tab that has only just come under the pointer is neither chosen nor closed', () => {
  document.body.innerHTML = '<div role="tablist"><div>One</div><div>Two</div><div>Three</div></div>';
  const tabs = [...document.querySelectorAll('[role=tablist] > div')];
  let shown = tabs;
  const clicked = vi.fn();
  for (const tab of tabs) {
    tab.getBoundingClientRect = () => place(20 * shown.indexOf(tab));
    tab.addEventListener('click', () => clicked(tab.innerHTML));
  }
  document.elementFromPoint = () => shown[1];
  const now = vi.spyOn(performance, 'now').mockReturnValue(100_000);
  const fire = (type: string, detail = 0) =>
    shown[1].dispatchEvent(new MouseEvent(type, { clientX: 5, clientY: 25, detail, bubbles: true }));
  const click = () => {
    fire('mousedown', 1);
    fire('click', 1);
  };
  fire('pointerover');
  click();
  now.mockReturnValue(110_000);
  shown = tabs.slice(1);
  report();
  now.mockReturnValue(110_300);
  click();
  fire('click'); // by a key
  now.mockReturnValue(111_000);
  click();
  expect(clicked.mock.calls.flat()).toEqual(['Two', 'Three', 'Three']);
});
