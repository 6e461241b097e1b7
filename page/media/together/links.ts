// Addresses of the video service.

const ID = /^[\w-]{11}$/;
const HOSTS = ['youtube.com', 'm.youtube.com', 'youtube-nocookie.com'];

export const watchUrl = (id: string) => `https://www.youtube.com/watch?v=${id}`;

/** The video that a link names, if it is one. */
export function videoIdOf(text: string): string | undefined {
  let url: URL;
  try {
    url = new URL(text.trim());
  } catch {
    return undefined;
  }
  if (!/^https?:$/.test(url.protocol)) return undefined;
  const host = url.hostname.replace(/^www\./, '');
  const [first, second] = url.pathname.split('/').slice(1);
  let id: string | null | undefined;
  if (host === 'youtu.be') id = first;
  else if (!HOSTS.includes(host)) return undefined;
  else if (first === 'watch') id = url.searchParams.get('v');
  else if (first === 'embed' || first === 'shorts') id = second;
  return id && ID.test(id) ? id : undefined;
}

export function embedUrl(player: string, id: string): string {
  const origin = /^https?:$/.test(location.protocol) ? `&origin=${encodeURIComponent(location.origin)}` : '';
  return `${player}/embed/${id}?enablejsapi=1&autoplay=1&controls=1&playsinline=1&rel=0${origin}`;
}
