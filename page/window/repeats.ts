import { ignore } from './ignore';

const LAYER = '[role="dialog"], [role="alertdialog"], [role="menu"], [popover], .modal-backdrop';
const layerOf = (event: Event) => (event.target as Element).closest?.(LAYER) ?? null;

/** Nobody has read in less what has opened. */
const REACTION_MS = 500;

/**
 * A double click belongs to what its first half hit, and a held or trembling Enter to what it was pressed for. Where that
 * closed or opened a dialog, a menu or a list, the rest would fall on what lies there now: a channel that one enters, or
 * a "yes".
 */
export function keepRepeatsTogether(): void {
  let clicked: Element | null = null;
  let entered: Element | null = null;
  let enteredAt = -Infinity;
  const drop = (event: Event) => ignore(event, 'it began on what a dialog or a menu has covered or uncovered since');
  const onClick = (event: MouseEvent) => {
    if (event.button !== 0) return;
    if (event.detail > 1 && layerOf(event) !== clicked) drop(event);
    else if (event.type === 'mousedown') clicked = layerOf(event);
  };
  for (const type of ['mousedown', 'click', 'dblclick'] as const) window.addEventListener(type, onClick, true);
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Enter') return void (enteredAt = -Infinity);
      const layer = layerOf(event);
      // Who knows a menu is quick in it.
      const isTrembling = event.timeStamp - enteredAt < REACTION_MS && !layer?.matches('[role="menu"]');
      if (layer !== entered && (event.repeat || isTrembling)) return drop(event);
      entered = layer;
      enteredAt = event.timeStamp;
    },
    true,
  );
}
