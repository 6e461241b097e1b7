export interface Selected {
  text: string;
  start: number;
  end: number;
}

/** Puts tags around the selection and leaves it selected, tags and all; without one, the cursor stands between them. */
export function wrap({ text, start, end }: Selected, open: string, close: string): Selected {
  const wrapped = `${text.slice(0, start)}${open}${text.slice(start, end)}${close}${text.slice(end)}`;
  if (start === end) return { text: wrapped, start: start + open.length, end: start + open.length };
  return { text: wrapped, start, end: end + open.length + close.length };
}

/** Takes the place of the selection. */
export function insert({ text, start, end }: Selected, what: string): Selected {
  const cursor = start + what.length;
  return { text: text.slice(0, start) + what + text.slice(end), start: cursor, end: cursor };
}
