import { type MouseEvent, type RefObject, useRef, useState } from 'react';
import { isMultiSelectHeld } from '../../services/keymap/hotkeys';
import { mainStore } from '../../store';
import { isConnected } from '../../store/access';
import { within } from './row-events';
import { type Row, ROW_HEIGHT } from './rows';

/** Selecting clients by drawing the pointer over them with the multi-select key held. */
export function useMarquee(list: RefObject<HTMLElement>, rows: Row[]) {
  const [active, setActive] = useState(false);
  const owesClick = useRef(false);
  const newest = useRef(rows);
  newest.current = rows;

  function start(press: MouseEvent): void {
    owesClick.current = false;
    if (press.button !== 0 || !isConnected() || !isMultiSelectHeld(press)) return;
    if (within(press, '.tree-expander, .tree-rename')) return;
    // Else the web view begins to drag the row, and tells of no more moves.
    press.preventDefault();
    const heightOf = ({ clientY }: { clientY: number }) => clientY - list.current!.getBoundingClientRect().top;
    const from = heightOf(press);
    const pressed = new AbortController();

    const moved = (move: globalThis.MouseEvent) => {
      const to = list.current ? heightOf(move) : from;
      if (!owesClick.current && Math.abs(to - from) <= 4) return;
      owesClick.current = true;
      setActive(true);
      const crossed = newest.current.filter(
        (_, at) => ((at + 0.5) * ROW_HEIGHT - from) * ((at + 0.5) * ROW_HEIGHT - to) <= 0,
      );
      mainStore().addNodesToSelection(crossed.map(({ node }) => node.id));
    };
    const released = () => {
      pressed.abort();
      setActive(false);
      if (owesClick.current) void mainStore().showSelected();
    };
    window.addEventListener('mousemove', moved, { signal: pressed.signal });
    window.addEventListener('mouseup', released, { signal: pressed.signal });
  }

  /** True once, for the click that ends a marquee. */
  function swallowsClick(): boolean {
    const owed = owesClick.current;
    owesClick.current = false;
    return owed;
  }

  return { active, start, swallowsClick };
}
