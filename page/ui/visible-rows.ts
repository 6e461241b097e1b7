import { type RefObject, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

// The web view scrolls ahead of the page; rows this far above and below cover the gap.
const SPARE_HEIGHT = 192;

/**
 * The indexes of the rows that are worth drawing, with `count` rows of one height in the list. The list scrolls itself,
 * or stands below other things in the element that `frame` names.
 */
export function useVisibleRows(
  list: RefObject<HTMLElement>,
  count: number,
  rowHeight: number,
  frame?: string,
): number[] {
  const [top, setTop] = useState(0);
  const [fitting, setFitting] = useState(Math.ceil(innerHeight / rowHeight));

  useLayoutEffect(() => {
    const rows = list.current!;
    const element = (frame && rows.closest(frame)) || rows;
    const above = () =>
      element === rows ? rows.scrollTop : element.getBoundingClientRect().top - rows.getBoundingClientRect().top;
    const scrolled = () => flushSync(() => setTop(Math.floor(above() / rowHeight)));
    const resized = new ResizeObserver(() => setFitting(Math.ceil(element.clientHeight / rowHeight)));
    resized.observe(element);
    element.addEventListener('scroll', scrolled, { passive: true });
    return () => {
      resized.disconnect();
      element.removeEventListener('scroll', scrolled);
    };
  }, [list, rowHeight, frame]);

  const spare = Math.ceil(SPARE_HEIGHT / rowHeight);
  const first = Math.max(0, Math.min(top, count - fitting) - spare);
  const end = Math.min(count, Math.max(top, 0) + fitting + 1 + spare);
  return Array.from({ length: end - first }, (_, at) => first + at);
}
