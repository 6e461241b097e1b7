const FLOATING = '[role="dialog"], [role="alertdialog"], [role="menu"]';

/**
 * Both halves of a double click belong to what the first one hit. Where that closed a dialog or a menu, the second one
 * would fall on what lay beneath, such as a channel that one enters by a double click.
 */
export function keepDoubleClicksTogether(): void {
  let floating: Element | null = null;
  const watch = (event: MouseEvent) => {
    if (event.button !== 0) return;
    if (event.type === 'mousedown' && event.detail < 2) floating = (event.target as Element).closest(FLOATING);
    if (event.detail < 2 || !floating || floating.isConnected) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['mousedown', 'click', 'dblclick'] as const) window.addEventListener(type, watch, true);
}
