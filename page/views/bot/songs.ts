// What is shown of a song. Playlists are full of streams that have nothing but an address.
import type { BotInfo } from '../../contract';
import { formatClock, joined } from '../../ui';

type Song = BotInfo['playlist'][number];

export const clock = (milliseconds: number) => formatClock(milliseconds / 1000);

/** A channel's file is named as in the servers' commands: "cid=5 path=\\/ name=Evening\\sbell.wav". */
export function readableSource(source: string): string {
  const name = /^cid=\d+ .*\bname=(\S+)/.exec(source)?.[1];
  return name?.replace(/\\(.)/g, (_, letter) => ({ s: ' ', p: '|' })[letter as string] ?? letter) ?? source;
}

const isAddress = (text: string) => /^https?:\/\//i.test(text);
const isFfmpeg = (text: string) => /ffmpeg/i.test(text);

function parsed(text: string): URL | undefined {
  try {
    return new URL(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `http://${text}`);
  } catch {
    return undefined;
  }
}

const hostOf = (address: string) => parsed(address)?.hostname.replace(/^www\./, '');

// By a word in the host or path; the first that matches.
const STATIONS: [pattern: RegExp, name: string][] = [
  [/bigfm/i, 'bigFM'],
  [/rautemusik.*techno|techno.*rautemusik/i, 'RauteMusik Techno'],
  [/rautemusik.*breakz|breakz.*rautemusik/i, 'RauteMusik BreakZ'],
  [/rautemusik/i, 'RauteMusik'],
  [/byte-?\.?fm/i, 'ByteFM'],
  [/ffh/i, 'Hit Radio FFH'],
  [/bollerwagen/i, 'Radio Bollerwagen'],
  [/1live/i, '1LIVE'],
];
const NOT_A_NAME = ['stream', 'www', 'mp3', 'edge', 'cdn', 'high', 'live', 'audio', 'icecast'];

const inTitleCase = (label: string) =>
  label.replace(/[-_]+/g, ' ').replace(/(^|\s)\S/g, (letter) => letter.toUpperCase());

/** "" when there is no address. */
export function stationName(address: string): string {
  const url = parsed(address.trim());
  if (!address.trim() || !url) return address.trim();
  const known = STATIONS.find(([pattern]) => pattern.test(url.hostname + url.pathname));
  if (known) return known[1];
  const labels = url.hostname.split('.');
  if (/(^|\.)laut\.fm$/.test(url.hostname))
    return ['stream', 'laut', 'www'].includes(labels[0]) ? url.hostname : inTitleCase(labels[0]);
  return inTitleCase(labels.find((label) => !NOT_A_NAME.includes(label)) ?? url.hostname);
}

export function songTitle({ title, url }: Pick<Song, 'title' | 'url'>, unnamed: string): string {
  const saysNothing = !title.trim() || isAddress(title) || title === url || /\.(de|fm|com|net|org)\//i.test(title);
  if (!saysNothing) return title;
  const file = readableSource(url);
  return (file !== url ? file : stationName(url || title)) || unnamed;
}

interface Words {
  ffmpeg: string;
  live: string;
  stream: string;
}

export function songSubtitle(song: Pick<Song, 'description' | 'url'> & { duration?: number }, words: Words): string {
  const { description, url, duration = 0 } = song;
  const file = readableSource(url);
  if (file !== url && (!description || description === url)) return file;
  const live = duration > 0 ? '' : words.live;
  const said = isFfmpeg(description) ? words.ffmpeg : isAddress(description) || !description ? live : description;
  const host = isAddress(url) ? hostOf(url) : undefined;
  return joined(said, host !== said && host) || (duration > 0 ? '' : words.stream);
}

/** Below the title of what plays. */
export function sourceText(text: string, stream: string): string {
  if (isAddress(text)) return hostOf(text) || stream;
  return isFfmpeg(text) ? 'FFmpeg' : readableSource(text);
}
