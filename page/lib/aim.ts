/** So long it takes to see that something else has come under the pointer. */
const REACTION_MS = 500;
const BUTTONS = 'a, button, input, label, select, summary, [role="link"], [role^="menuitem"]';
const ROWS = 'li, [role="listitem"], [role="option"], [role="row"], [role="treeitem"]';

interface Aim {
  target: Element;
  /** Where it stood when the pointer came to it, and where it was seen last. */
  place: DOMRect;
  seen: DOMRect;
  /** When it last moved, or something was laid over it. */
  movedAt: number;
}

const aimedAt = ({ target }: Event) => (target as Element).closest(`${BUTTONS}, ${ROWS}`);
const isAt = (one: DOMRect, other: DOMRect) => Math.abs(one.left - other.left) < 1 && Math.abs(one.top - other.top) < 1;
const touches = (one: DOMRect, other: DOMRect) =>
  one.left < other.right && one.right > other.left && one.top < other.bottom && one.bottom > other.top;
const holds = ({ left, right, top, bottom }: DOMRect, { clientX: x, clientY: y }: MouseEvent) =>
  x >= left && x <= right && y >= top && y <= bottom;

/**
 * People and things come and go while somebody is about to press a button or to open a row. For a moment after it has
 * moved away from under the pointer, a click at its old place is still meant for it, and does nothing to what stands
 * there now.
 */
export function keepAim(page: Document): void {
  let aim: Aim | undefined;
  let watcher: IntersectionObserver | undefined;
  let actedAt = -Infinity;

  function forget(): void {
    watcher?.disconnect();
    aim = undefined;
  }

  /** Whoever scrolls, types, opens a menu or presses expects that things move, also while the pointer is on its way again. */
  function act(): void {
    actedAt = performance.now();
    forget();
  }

  function surprise(aimed: Aim): void {
    const time = performance.now();
    if (time - actedAt < REACTION_MS) forget();
    else aimed.movedAt = time;
  }

  function look(aimed: Aim): void {
    if (!touches(aimed.seen, aimed.place)) return; // it has left before, and goes on elsewhere
    const now = aimed.target.getBoundingClientRect();
    if (isAt(now, aimed.seen)) return;
    const isNear = touches(now, aimed.seen);
    aimed.seen = now;
    surprise(aimed);
    if (aim === aimed && isNear) watch(aimed);
    else watcher?.disconnect();
  }

  /** The web view tells of no pointer that stays where it is, but of an element that leaves a part of the window. */
  function watch(aimed: Aim): void {
    const { left, right, top, bottom } = aimed.seen;
    const { innerWidth, innerHeight } = page.defaultView!;
    const sides = [top, innerWidth - right, innerHeight - bottom, left];
    watcher?.disconnect();
    watcher = new IntersectionObserver(() => look(aimed), {
      root: page,
      rootMargin: sides.map((side) => `${-Math.floor(side)}px`).join(' '),
      threshold: Array.from({ length: 21 }, (_, step) => step / 20),
    });
    watcher.observe(aimed.target);
  }

  function isMeantForAnother(event: MouseEvent): boolean {
    if (!aim || !holds(aim.place, event) || aim.target.contains(event.target as Node)) return false;
    look(aim); // a busy page hears of it late
    return aim !== undefined && performance.now() - aim.movedAt < REACTION_MS;
  }

  page.addEventListener(
    'pointerover',
    (event) => {
      const target = aimedAt(event);
      if (isMeantForAnother(event) || (target && target === aim?.target && aim.movedAt < 0)) return;
      forget();
      if (!target) return;
      const place = target.getBoundingClientRect();
      aim = { target, place, seen: place, movedAt: -Infinity };
      watch(aim);
    },
    true,
  );
  // A dialog that comes by itself.
  new MutationObserver((changes) => {
    if (aim && changes.some(({ addedNodes }) => addedNodes.length > 0)) surprise(aim);
  }).observe(page.body, { childList: true });
  page.addEventListener('wheel', act, { capture: true, passive: true });
  page.addEventListener('contextmenu', act, true);
  // An open menu lets no key come as far as the page. A key that is held, such as the one to talk, closes nothing more.
  page.defaultView!.addEventListener('keydown', ({ repeat }) => repeat || act(), true);

  let strays = false;
  page.addEventListener(
    'mousedown',
    // The second half of a double click goes where the first one went.
    (event) => (strays = isMeantForAnother(event) || (strays && event.detail === 2)),
    true,
  );
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const onClick = (event: MouseEvent) => {
    if (event.detail === 0) return; // a key's
    if (!strays) act();
    // One click on a row only chooses it, and the user sees which.
    else if (!aimedAt(event)?.matches(ROWS)) swallow(event);
  };
  for (const type of ['click', 'auxclick'] as const) page.addEventListener(type, onClick, true);
  page.addEventListener('dblclick', (event) => strays && swallow(event), true);
}
