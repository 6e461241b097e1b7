import { type FocusEvent, type KeyboardEvent, type RefObject, useLayoutEffect, useRef } from 'react';

const ROW = '[role="option"], [role="row"], [role^="menuitem"]';

/** Whether it happened to the list or to one of its rows, not to a control in a row. */
export const isOnRows = ({ target, currentTarget }: KeyboardEvent | FocusEvent) =>
  target === currentTarget || (target as Element).matches(ROW);

/**
 * The current row of a list takes the focus itself, for this web view tells screen readers nothing of
 * `aria-activedescendant`. The Tab key stops at the list, which hands the focus on. Rows need an id and a `tabIndex` of -1.
 */
export function useRowFocus(list: RefObject<HTMLElement>, rowId: string | undefined) {
  const held = useRef(false);
  const leaving = useRef(false);
  const handOn = () => ((rowId && document.getElementById(rowId)) || list.current!).focus({ preventScroll: true });

  useLayoutEffect(() => {
    if (held.current) handOn();
  }, [rowId]);
  // A row that is removed takes the focus with it, and nobody is told.
  useLayoutEffect(() => {
    if (held.current && document.activeElement === document.body) handOn();
  });

  return {
    tabIndex: 0,
    onFocus(event: FocusEvent) {
      held.current = isOnRows(event);
      if (event.target === event.currentTarget && !leaving.current) handOn();
    },
    onBlur() {
      held.current = false;
    },
    onKeyDownCapture(event: KeyboardEvent) {
      if (event.key !== 'Tab' || !held.current) return;
      leaving.current = true;
      list.current!.focus({ preventScroll: true });
      leaving.current = false;
    },
  };
}
