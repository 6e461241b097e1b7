import { isCode, replacePairs, type Tag } from '../../lib/tags';

export const IMAGE_NAME = /\.(png|jpe?g|gif|webp)$/i;

/** An address that may stand in a link: http or https, and nothing that could end an attribute or a tag. */
export function isWebAddress(text: string): boolean {
  return /^https?:\/\/[^\s\p{C}"'<>[\]]+$/iu.test(text);
}

/** For `split`, which then gives text and addresses in turn. */
export const BARE_LINK = /(?<=^|\s)(https?:\/\/[^\s[\]]+)/gi;

/** Puts "[url]" around bare addresses, but not in code or in what is a link already. */
export function tagBareLinks(text: string): string {
  const untouched = (tag: Tag) => isCode(tag) || tag.name === 'url' || tag.name === 'img';
  return replacePairs(
    text,
    untouched,
    (pair) => pair.whole,
    (stretch) =>
      stretch.replace(BARE_LINK, (found) => {
        const address = withoutPunctuation(found);
        return `[url]${address}[/url]${found.slice(address.length)}`;
      }),
  );
}

/** Addresses that a sender's program has tagged, as they were typed: for readers without BBCode. */
export const untagBareLinks = (text: string) => text.replace(/(?<!\\)\[url\](https?:\/\/[^\s[\]]+)\[\/url\]/gi, '$1');

/** Without what belongs to the sentence around it. A bracket that the address opened itself stays. */
export function withoutPunctuation(address: string): string {
  let unopened = address.split(')').length - address.split('(').length;
  let end = address.length;
  while (',.!?'.includes(address[end - 1]) || (address[end - 1] === ')' && unopened-- > 0)) end--;
  return address.slice(0, end);
}

function pathOf(address: string): string | undefined {
  try {
    return new URL(address).pathname;
  } catch {
    return undefined;
  }
}

/** The web addresses that a message names outside its code, each once. */
export function addressesIn(text: string): { images: string[]; pages: string[] } {
  const found = replacePairs(text, isCode, () => ' ').match(/https?:\/\/[^\s<>[\]"']+/gi) ?? [];
  const sorted = { images: [] as string[], pages: [] as string[] };
  for (const address of new Set(found.map(withoutPunctuation))) {
    const path = pathOf(address);
    if (path !== undefined) (IMAGE_NAME.test(path) ? sorted.images : sorted.pages).push(address);
  }
  return sorted;
}

export function decodeLeniently(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

export interface ClientLink {
  clid?: number;
  uid: string;
  name: string;
}

/** client://<client id>/<unique id>~<name> */
export function parseClientLink(address: string): ClientLink | undefined {
  const [, clid, uid, name] = /^client:\/\/([^/]*)\/?([^~]*)~?(.*)$/is.exec(address) ?? [];
  if (clid === undefined) return undefined;
  return {
    clid: /^\d+$/.test(clid) && Number(clid) > 0 ? Number(clid) : undefined,
    uid: decodeLeniently(uid).trim(),
    name: decodeLeniently(name.replaceAll('+', ' ')).trim(),
  };
}

/** Whom a line of the event log is about. */
export const firstClientIn = (text: string) => parseClientLink(/\[URL=(client:[^\]]+)\]/i.exec(text)?.[1] ?? '');

export function clientLinkTo({ clid, uid, name }: ClientLink): string {
  const encoded = (text: string) => encodeURIComponent(text.toWellFormed()).replaceAll('~', '%7E');
  return `client://${clid ?? 0}/${encoded(uid)}~${encoded(name)}`;
}
