import { ignore } from './ignore';

const LAYER = '[role="dialog"], [role="alertdialog"], [role="menu"], [popover], .modal-backdrop';
const layerOf = (event: Event) => (event.target as Element).closest?.(LAYER) ?? null;

/**
 * A double click belongs to what its first half hit, and a held Enter to what it was pressed for. Where that closed or
 * opened a dialog, a menu or a list, the rest would fall on what lies there now: a channel that one enters, or a "yes".
 */
export function keepRepeatsTogether(): void {
  let clicked: Element | null = null;
  let entered: Element | null = null;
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
      if (event.key !== 'Enter') return;
      if (!event.repeat) entered = layerOf(event);
      else if (layerOf(event) !== entered) drop(event);
    },
    true,
  );
}
