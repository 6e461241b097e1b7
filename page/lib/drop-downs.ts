/**
 * A list that drops down where its field is only half in sight: the web view would place the list first, and then
 * scroll the field away from it.
 */
export function keepDropDownsInPlace(): void {
  document.addEventListener(
    'mousedown',
    ({ target }) => target instanceof HTMLSelectElement && target.focus({ preventScroll: true }),
    { capture: true },
  );
}
