// Text from others may be made to be slow: everything here reads it in one pass.

export interface Tag {
  /** In lower case. */
  name: string;
  /** What follows the name, such as "=red". */
  rest: string;
  closing: boolean;
  start: number;
  end: number;
  /** The next closing tag of the same name. */
  closer?: Tag;
}

const TAG = /\[(\/?)([a-z*][\w*-]*)(?![\w*-])([^[\]]*)\]/gi;

const CODE_TAGS = new Set(['codeblock', 'code', 'icode', 'i-code']);

/** The BBCode tags of a text in order. "\[" begins none, unless it closes an open one, as in "[code]C:\[/code]". */
export function tagsOf(text: string): Tag[] {
  const tags: Tag[] = [];
  const open = new Set<string>();
  for (const { 0: whole, 1: slash, 2: written, 3: rest, index } of text.matchAll(TAG)) {
    const [name, closing] = [written.toLowerCase(), slash !== ''];
    const closesOne = closing && open.delete(name);
    if (text[index - 1] === '\\' && !closesOne) continue;
    if (!closing) open.add(name);
    tags.push({ name, rest, closing, start: index, end: index + whole.length });
  }
  const closers = new Map<string, Tag>();
  for (const tag of tags.toReversed()) {
    if (tag.closing) closers.set(tag.name, tag);
    else tag.closer = closers.get(tag.name);
  }
  return tags;
}

export interface Pair {
  tag: Tag;
  inner: string;
  whole: string;
}

/** Cuts a text into the outermost pairs of the wanted tags and the stretches between them. */
export function splitAtPairs(text: string, wanted: (tag: Tag) => boolean): (string | Pair)[] {
  const parts: (string | Pair)[] = [];
  let done = 0;
  for (const tag of tagsOf(text)) {
    if (tag.start < done || !tag.closer || !wanted(tag)) continue;
    const pair = { tag, inner: text.slice(tag.end, tag.closer.start), whole: text.slice(tag.start, tag.closer.end) };
    parts.push(text.slice(done, tag.start), pair);
    done = tag.closer.end;
  }
  return [...parts, text.slice(done)];
}

export function replacePairs(
  text: string,
  wanted: (tag: Tag) => boolean,
  inPair: (pair: Pair) => string,
  between: (stretch: string) => string = (stretch) => stretch,
): string {
  return splitAtPairs(text, wanted)
    .map((part) => (typeof part === 'string' ? between(part) : inPair(part)))
    .join('');
}

export const isCode = (tag: Tag) => CODE_TAGS.has(tag.name);
