import { isCode, type Tag, tagsOf } from '../../lib/tags';
import { isWebAddress, parseClientLink } from './links';

/** A message as data. Views draw it with elements of their own, so no text ever becomes mark-up. */
export type Piece =
  | string
  | { kind: 'br' | 'hr' }
  | { kind: 'code'; text: string }
  | { kind: 'codeblock'; text: string; language: string }
  | { kind: 'image'; address: string }
  | Wrapper;

type Element = 'strong' | 'em' | 'u' | 's' | 'code' | 'sub' | 'sup';

type Wrapper = { children: Piece[] } & (
  | { kind: 'element'; element: Element }
  | { kind: 'colour'; colour: string }
  | { kind: 'size'; size: number }
  | { kind: 'link'; address: string }
  | { kind: 'client'; uniqueId: string }
);

// Deeper tags vanish and further ones stay text: thousands of elements in every message would bring the window to a stop.
const DEEPEST = 24;
const MOST_OPENED = 400;

const ELEMENTS = new Map<string, Element>(
  Object.entries({
    b: 'strong',
    big: 'strong',
    i: 'em',
    italic: 'em',
    u: 'u',
    underlined: 'u',
    s: 's',
    strikethrough: 's',
    code: 'code',
    'i-code': 'code',
    icode: 'code',
    sub: 'sub',
    sup: 'sup',
  } as const),
);

export const unescapeBrackets = (text: string) => text.replaceAll('\\[', '[');

/** A pair whose content is taken as it stands. */
function literal(tag: Tag, text: string, next: Tag | undefined): Piece | undefined {
  if (!tag.closer) return undefined;
  const inner = () => text.slice(tag.end, tag.closer!.start);
  if (tag.name === 'codeblock' && /^(=[\w+#.-]{1,24})?$/.test(tag.rest)) {
    return { kind: 'codeblock', text: inner(), language: tag.rest.slice(1) };
  }
  if (tag.rest !== '') return undefined;
  if (isCode(tag)) return { kind: 'code', text: inner() };
  const address = next === tag.closer ? inner().trim() : '';
  if (!isWebAddress(address)) return undefined;
  if (tag.name === 'img') return { kind: 'image', address };
  return tag.name === 'url' ? { kind: 'link', address, children: [address] } : undefined;
}

function wrapper({ name, rest, closer }: Tag): Wrapper | undefined {
  const children: Piece[] = [];
  const element = ELEMENTS.get(name);
  if (element && rest === '') return { kind: 'element', element, children };
  if (!closer || !rest.startsWith('=')) return undefined;
  const value = rest.slice(1);
  if (name === 'color' && /^[a-z\d#]+$/i.test(value)) return { kind: 'colour', colour: value, children };
  if (name === 'size' && /^\d{1,3}$/.test(value)) {
    return { kind: 'size', size: Math.min(Math.max(Number(value), 8), 48), children };
  }
  if (name !== 'url') return undefined;
  if (isWebAddress(value)) return { kind: 'link', address: value, children };
  // Whom it means is the account. Its name and the number beside it are only what the author says.
  const uniqueId = parseClientLink(value)?.uid;
  return uniqueId ? { kind: 'client', uniqueId, children } : undefined;
}

/** Tags that mean nothing here vanish; their content stays. */
export function parseBbcode(text: string): Piece[] {
  const whole: Piece[] = [];
  const open: { name: string; children: Piece[] }[] = [];
  const add = (piece: Piece) => piece && (open.at(-1)?.children ?? whole).push(piece);
  let [done, opening] = [0, 0];

  const tags = tagsOf(text);
  for (const [index, tag] of tags.entries()) {
    if (tag.start < done) continue;
    if (!tag.closing && ++opening > MOST_OPENED) break;
    add(unescapeBrackets(text.slice(done, tag.start)));
    done = tag.end;
    if (tag.closing) {
      const depth = open.findLastIndex(({ name }) => name === tag.name);
      if (depth >= 0) open.length = depth;
      continue;
    }
    const taken = literal(tag, text, tags[index + 1]);
    const opened = taken || open.length >= DEEPEST ? undefined : wrapper(tag);
    if (taken) {
      add(taken);
      done = tag.closer!.end;
    } else if (opened) {
      add(opened);
      open.push({ name: tag.name, children: opened.children });
    } else if ((tag.name === 'br' || tag.name === 'hr') && /^( ?\/)?$/.test(tag.rest)) {
      add({ kind: tag.name });
    }
  }
  add(unescapeBrackets(text.slice(done)));
  return whole;
}

type NameOf = (uniqueId: string) => string | undefined;

function wordsOf(piece: Piece, nameOf?: NameOf): string {
  if (typeof piece === 'string') return piece;
  const name = 'uniqueId' in piece && nameOf?.(piece.uniqueId);
  if (name) return name;
  if ('children' in piece) return piece.children.map((child) => wordsOf(child, nameOf)).join('');
  if ('text' in piece) return piece.text;
  return 'address' in piece ? piece.address : '\n';
}

/** For a place that shows nothing but letters. In texts of others `nameOf` says who is meant, not the text. */
export const plainText = (text: string, nameOf?: NameOf) =>
  parseBbcode(text)
    .map((piece) => wordsOf(piece, nameOf))
    .join('')
    .trim();
