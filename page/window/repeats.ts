import { ignore } from './ignore';
import { onTold, tell, topic } from './tell';

const LAYER = '[role="dialog"], [role="alertdialog"], [role="menu"], [popover], .modal-backdrop';
const layerOf = (event: Event) => (event.target as Element).closest?.(LAYER) ?? null;

/** Nobody has read in less what has opened. */
const REACTION_MS = 500;

/** So far a hand moves within a double click. */
const REACH_PX = 5;

/** What was last pressed in a window that has gone while it had the keyboard, and when that was there. */
const GONE = topic<{ x: number; y: number; clickedAt: number; enteredAt: number; now: number }>('window-gone');

/**
 * A double click belongs to what its first half hit, and a held or trembling Enter to what it was pressed for. Where that
 * closed or opened a dialog, a menu or a list, the rest would fall on what lies there now: a channel that one enters, or
 * a "yes". So it would where it closed a window: there the same place, and Enter, do nothing for half a second.
 */
export function keepRepeatsTogether(): void {
  let clicked: Element | null = null;
  let entered: Element | null = null;
  /** An Enter that another key has followed is long ago. */
  const last = { x: 0, y: 0, clickedAt: -Infinity, enteredAt: -Infinity };
  let gone = { ...last };
  let isForGone = false;
  const drop = (event: Event) => ignore(event, 'it began on what has covered or uncovered this since');
  const onClick = (event: MouseEvent) => {
    const { type, button, detail, screenX: x, screenY: y, timeStamp } = event;
    if (button !== 0) return;
    if (type === 'mousedown') {
      isForGone = timeStamp - gone.clickedAt < REACTION_MS && Math.hypot(x - gone.x, y - gone.y) < REACH_PX;
      if (isForGone) clicked = layerOf(event); // the web view counts the next click as the second one here
    }
    if (isForGone ? detail > 0 : detail > 1 && layerOf(event) !== clicked) drop(event);
    else if (type === 'mousedown') clicked = layerOf(event);
  };
  const notePress = ({ button, screenX: x, screenY: y, timeStamp: clickedAt }: MouseEvent) => {
    if (button === 0) Object.assign(last, { x, y, clickedAt });
  };
  // A closed button hears no "mousedown", and a window that was just moved no "pointerdown".
  for (const type of ['pointerdown', 'mousedown'] as const) window.addEventListener(type, notePress, true);
  for (const type of ['mousedown', 'click', 'dblclick'] as const) window.addEventListener(type, onClick, true);
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Enter') return void (last.enteredAt = gone.enteredAt = -Infinity);
      const isSoonAfter = (enter: number) => event.timeStamp - enter < REACTION_MS;
      const layer = layerOf(event);
      // Who knows a menu is quick in it.
      const isTrembling = isSoonAfter(last.enteredAt) && !layer?.matches('[role="menu"]');
      if (isSoonAfter(gone.enteredAt) || (layer !== entered && (event.repeat || isTrembling))) return drop(event);
      entered = layer;
      last.enteredAt = event.timeStamp;
    },
    true,
  );
  const tellOthers = () => tell(GONE, { ...last, now: performance.now() });
  window.addEventListener('pagehide', () => document.hasFocus() && tellOthers());
  // One that is only hidden loses the keyboard with that.
  window.addEventListener('blur', () => document.hidden && tellOthers());
  onTold(GONE, ({ now, clickedAt, enteredAt, ...place }) => {
    const since = performance.now() - now; // each window has a clock of its own
    gone = { ...place, clickedAt: clickedAt + since, enteredAt: enteredAt + since };
  });
}
