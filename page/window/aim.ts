import { ignore } from './ignore';

/** So long it takes to see that another row has come under the pointer. */
const REACTION_MS = 500;
const TABS = '[role="tablist"] > *';
const ROWS = `li, [role="listitem"], [role="option"], [role="row"], [role="treeitem"], ${TABS}`;

const rowOf = (target: unknown) => (target instanceof Element ? target.closest(ROWS) : null);
const isAt = (one: DOMRect, other: DOMRect) => Math.abs(one.left - other.left) < 1 && Math.abs(one.top - other.top) < 1;

/**
 * People and songs come and go while somebody is about to open a row, and who opens a channel enters it with an open
 * microphone. So a double click opens the row on which it began, and none that has only just come under the pointer.
 * Nor does a click choose or close such a tab: one before it has gone.
 */
export function keepAim(): void {
  let pointer = { x: 0, y: 0 };
  let row: Element | null = null;
  let place: DOMRect | undefined;
  let watcher: IntersectionObserver | undefined;
  /** When another row came under the pointer by itself. */
  let changedAt = -Infinity;
  let actedAt = -Infinity;
  let pressed: { row: Element | null; after: number } = { row: null, after: Infinity };

  /** The web view tells of no pointer that stays where it is, but of an element that leaves a part of the window. */
  function watch(next: Element | null): void {
    watcher?.disconnect();
    row = next;
    place = row?.getBoundingClientRect();
    if (!row || !place) return;
    const sides = [place.top, innerWidth - place.right, innerHeight - place.bottom, place.left];
    watcher = new IntersectionObserver(look, {
      root: document,
      rootMargin: sides.map((side) => `${-Math.floor(side)}px`).join(' '),
      threshold: Array.from({ length: 21 }, (_, step) => step / 20),
    });
    watcher.observe(row);
  }

  function look(): void {
    if (!row || isAt(row.getBoundingClientRect(), place!)) return;
    const next = rowOf(document.elementFromPoint(pointer.x, pointer.y));
    const now = performance.now();
    // Whoever scrolls, types or clicks expects that rows move.
    if (next !== row && now - actedAt > REACTION_MS) changedAt = now;
    watch(next);
  }

  const onPointer = ({ clientX: x, clientY: y, target }: MouseEvent) => {
    look(); // a busy page hears of it late
    pointer = { x, y };
    if (rowOf(target) === row) return;
    changedAt = -Infinity;
    watch(rowOf(target));
  };
  const onPress = (event: MouseEvent) => {
    look();
    const now = performance.now();
    if (event.detail === 1) pressed = { row: rowOf(event.target), after: now - changedAt };
    actedAt = now;
  };
  const judge = (event: MouseEvent) => {
    if (rowOf(event.target) !== pressed.row) ignore(event, 'it began on another row');
    else if (pressed.after < REACTION_MS)
      ignore(event, `its row had come there ${Math.round(pressed.after)} ms before`);
  };
  const onClick = (event: MouseEvent) => {
    if (event.detail === 1 && rowOf(event.target)?.matches(TABS)) judge(event);
  };
  const onOther = () => void (actedAt = performance.now());
  window.addEventListener('pointerover', onPointer, true);
  window.addEventListener('mousedown', onPress, true);
  window.addEventListener('dblclick', judge, true);
  window.addEventListener('click', onClick, true);
  window.addEventListener('auxclick', onClick, true);
  window.addEventListener('wheel', onOther, { capture: true, passive: true });
  window.addEventListener('keydown', ({ repeat }) => repeat || onOther(), true);
}
