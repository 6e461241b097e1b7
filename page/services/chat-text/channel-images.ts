import { isCode, type Pair, replacePairs } from '../../lib/tags';
import { decodeLeniently, IMAGE_NAME } from './links';

/** A picture among a channel's files. */
export interface ChannelImage {
  cid: number;
  path: string;
  name: string;
}

// ts3file://<host>?channel=<cid>&path=<path>&filename=<name>, or ts3image://<name>?channel=<cid>&path=<path>
function imageAt(address: string): ChannelImage | undefined {
  const [, scheme, place, search] = /^ts3(file|image):\/\/([^?]*)\?(.*)$/is.exec(address.trim()) ?? [];
  if (!scheme) return undefined;
  const query = new URLSearchParams(search.replaceAll('&amp;', '&'));
  const cid = query.get('channel') ?? query.get('cid') ?? '';
  const name =
    scheme.toLowerCase() === 'file'
      ? (query.get('filename') ?? '')
      : decodeLeniently(place.replaceAll('+', ' ')).replace(/\/$/, '');
  if (!/^\d+$/.test(cid) || !IMAGE_NAME.test(name) || /[/\\]/.test(name)) return undefined;
  return { cid: Number(cid), path: query.get('path') || '/', name };
}

export const keyOfImage = ({ cid, path, name }: ChannelImage) => JSON.stringify([cid, path, name]);

/** The channel pictures that a message links to, each once, and the text that is left without those links. */
export function takeChannelImages(message: string): { text: string; images: ChannelImage[] } {
  const images = new Map<string, ChannelImage>();
  const take = (address: string, otherwise: string) => {
    const image = imageAt(address);
    if (image) images.set(keyOfImage(image), image);
    return image ? '' : otherwise;
  };
  const text = replacePairs(
    message,
    (tag) => isCode(tag) || tag.name === 'url' || tag.name === 'img',
    ({ tag, inner, whole }: Pair) => (isCode(tag) ? whole : take(tag.rest.slice(1) || inner, whole)),
    (stretch) => stretch.replace(/ts3image:\/\/[^\s[\]]+/gi, (address) => take(address, address)),
  );
  return { text: images.size > 0 ? text.trim() : message, images: [...images.values()] };
}

export function linkToUpload({ cid, path, name, size }: ChannelImage & { size: number }, serverAddress = ''): string {
  const host = serverAddress.replace(/^[a-z][a-z\d+.-]*:\/\//i, '').split(/[/?]/)[0] || 'server';
  const query = new URLSearchParams({ channel: `${cid}`, path, filename: name, isDir: '0', size: `${size}` });
  // The brackets of an IPv6 address would end the tag.
  return `[url=ts3file://${host.replace(/[[\]]/g, encodeURIComponent)}?${query}]📷 ${name}[/url]`;
}
