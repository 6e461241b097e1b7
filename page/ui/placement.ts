export interface Point {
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

/** A submenu's place: right of its entry, or left of it where there is no room. */
export function besideEntry(entry: DOMRect, size: Size): Point {
  const fitsRight = entry.right + 2 + size.width <= window.innerWidth - 4;
  return insideWindow({ left: fitsRight ? entry.right + 2 : entry.left - 2 - size.width, top: entry.top - 6 }, size);
}
