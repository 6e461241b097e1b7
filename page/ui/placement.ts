interface Point {
  left: number;
  top: number;
}

interface Size {
  width: number;
  height: number;
}

/** The nearest place at which a box lies inside the window. One that is too large keeps its top left corner in view. */
export function insideWindow(wanted: Point, size: Size, margin = 4, view: Window = window): Point {
  const fit = (start: number, room: number) => Math.max(margin, Math.min(start, room - margin));
  return {
    left: fit(wanted.left, view.innerWidth - size.width),
    top: fit(wanted.top, view.innerHeight - size.height),
  };
}

/** A submenu's place: after its entry in reading direction, or before it where there is no room. */
export function besideEntry(entry: DOMRect, size: Size): Point {
  const [left, right] = [entry.left - 2 - size.width, entry.right + 2];
  const fitsRight = right + size.width <= window.innerWidth - 4;
  const goesLeft = document.dir === 'rtl' ? left >= 4 : !fitsRight;
  return insideWindow({ left: goesLeft ? left : right, top: entry.top - 6 }, size);
}
