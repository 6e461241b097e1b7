// The windows that this script draws: its own, and those that it has opened for parts of its view.

type Start = (page: Window) => () => void;

const starts = new Set<Start>();
const pages = new Map<Window, Map<Start, () => void>>([[window, new Map()]]);

/** In those that are open and in those to come, until the result is called. */
export function inEveryPage(start: Start): () => void {
  starts.add(start);
  for (const [page, stops] of pages) stops.set(start, start(page));
  return () => {
    starts.delete(start);
    for (const stops of pages.values()) {
      stops.get(start)?.();
      stops.delete(start);
    }
  };
}

export function addPage(page: Window): () => void {
  pages.set(page, new Map([...starts].map((start) => [start, start(page)])));
  return () => {
    const stops = pages.get(page);
    pages.delete(page);
    stops?.forEach((stop) => stop());
  };
}

/** Of the page that has the keyboard; else this window's. */
export const documentInUse = () => [...pages.keys()].find(({ document }) => document.hasFocus())?.document ?? document;

/** Also true for what stands in another of these windows, which has classes of its own. */
export const isElement = (target?: EventTarget | null): target is Element => (target as Node | null)?.nodeType === 1;
