interface Point {
  left: number;
  top: number;
}

interface Size {
  width: number;
  height: number;
}

/** The nearest place at which a box lies inside the window. One that is too large keeps its top left corner in view. */
export function insideWindow(wanted: Point, size: Size, margin = 4): Point {
  const fit = (start: number, room: number) => Math.max(margin, Math.min(start, room - margin));
  return {
    left: fit(wanted.left, innerWidth - size.width),
    top: fit(wanted.top, innerHeight - size.height),
  };
}

/**
 * The place of what a button or a field opens: above it or below, where there is room, and no higher than that. Over
 * the button, a click there would pick something in place of closing it.
 */
function beside(button: DOMRect, { width, height }: Size, gap: number, wantsUp: boolean): Point & { height: number } {
  const margin = 8;
  const above = button.top - gap - margin;
  const below = window.innerHeight - margin - gap - button.bottom;
  const [wanted, other] = wantsUp ? [above, below] : [below, above];
  const goesUp = (height <= wanted || wanted >= other) === wantsUp;
  const room = Math.min(height, goesUp ? above : below);
  const top = goesUp ? button.top - gap - room : button.bottom + gap;
  return { ...insideWindow({ left: button.left, top }, { width, height: room }, margin), height: room };
}

export const besideButton = (button: DOMRect, popover: Size) => beside(button, popover, 6, true);
export const besideField = (field: DOMRect, list: Size) => beside(field, list, 2, false);

/**
 * A submenu's place: after its entry in reading direction, or before it where there is no room. In a narrow window it
 * goes below or above the entry, as high as there is room: over it, the click on the entry would pick something else.
 */
export function besideEntry(entry: DOMRect, { width, height }: Size): Point & { height?: number } {
  const [left, right] = [entry.left - 2 - width, entry.right + 2];
  const [fitsLeft, fitsRight] = [left >= 4, right + width <= window.innerWidth - 4];
  if (fitsLeft || fitsRight) {
    const goesLeft = document.dir === 'rtl' ? fitsLeft : !fitsRight;
    return insideWindow({ left: goesLeft ? left : right, top: entry.top - 6 }, { width, height });
  }
  const [above, below] = [entry.top - 4, window.innerHeight - 4 - entry.bottom];
  const goesUp = height > below && above > below;
  const room = Math.min(height, goesUp ? above : below);
  const top = goesUp ? entry.top - room : entry.bottom;
  return { ...insideWindow({ left: right, top }, { width, height: room }), height: room };
}
