import type { ChannelFileEntry } from '../../contract';

type EntryKind = 'folder' | 'music' | 'archive' | 'file';

export interface Entry extends ChannelFileEntry {
  /** Without characters that nobody can see; commands need `name`, as the server gave it. */
  shownName: string;
  kind: EntryKind;
}

/**
 * What joins two emojis to one is its first group, and stays. What turns the direction of writing goes: "exe" could be
 * read as another ending.
 */
const INVISIBLE =
  /(\p{Extended_Pictographic}[\p{Emoji_Modifier}\uFE0F]*\u200D)(?=\p{Extended_Pictographic})|[\u200B-\u200D\u202A-\u202E\u2066-\u2069\uFEFF]/gu;
const MUSIC = ['mp3', 'ogg', 'wav', 'flac', 'm4a', 'aac', 'opus', 'wma'];
const ARCHIVES = ['rar', 'zip', '7z', 'tar', 'gz', 'tgz', 'bz2', 'xz', 'cab'];

/** What follows the last dot, in lower case. */
export const extensionOf = (name: string) => /\.([^.]+)$/.exec(name)?.[1].toLowerCase() ?? '';

function kindOf({ type, name }: ChannelFileEntry): EntryKind {
  if (type === 'directory') return 'folder';
  const extension = extensionOf(name);
  if (MUSIC.includes(extension)) return 'music';
  return ARCHIVES.includes(extension) ? 'archive' : 'file';
}

/** Of names that look the same the first stays. */
export function cleanEntries(listed: ChannelFileEntry[]): Entry[] {
  const entries = new Map<string, Entry>();
  for (const entry of listed) {
    const shownName = entry.name.replace(INVISIBLE, '$1');
    const key = shownName.normalize('NFC');
    if (key && !entries.has(key)) entries.set(key, { ...entry, shownName, kind: kindOf(entry) });
  }
  return [...entries.values()];
}

/** Folders first. */
export function shownEntries(entries: Entry[], search: string, onlyMusic: boolean, locale: string): Entry[] {
  const { compare } = new Intl.Collator(locale, { sensitivity: 'base', numeric: true });
  const wanted = search.trim().toLowerCase();
  return entries
    .filter(({ kind }) => !onlyMusic || kind === 'folder' || kind === 'music')
    .filter(({ shownName }) => shownName.toLowerCase().includes(wanted))
    .sort((a, b) => Number(b.kind === 'folder') - Number(a.kind === 'folder') || compare(a.shownName, b.shownName));
}

/** "24.12.2026 18:05" */
export function timeText(seconds = 0): string {
  const time = new Date(seconds * 1000);
  if (!seconds || Number.isNaN(time.getTime())) return '—';
  const two = (number: number) => String(number).padStart(2, '0');
  const day = [two(time.getDate()), two(time.getMonth() + 1), time.getFullYear()].join('.');
  return `${day} ${two(time.getHours())}:${two(time.getMinutes())}`;
}

export const typedFolder = (typed: string) => `/${typed.trim()}/`.replace(/\/+/g, '/').replace(/(.)\/$/, '$1');
/** A name may end with a blank. */
export const insideFolder = (folder: string, name: string) => `${folder}/${name}`.replace(/\/+/g, '/');
export const parentFolder = (folder: string) => folder.replace(/\/[^/]*$/, '') || '/';

export const LONGEST_NAME = 128;

/** What is left of a new name; "" when it can't be one. */
export function validName(typed: string): string {
  const name = typed.replace(/[/\\]/g, '').trim();
  return /^\.{0,2}$/.test(name) ? '' : name;
}

/** A server's names must not lead the save dialog to another folder. */
export function safeLocalName(name: string): string {
  const last = name
    .split(/[/\\]/)
    .at(-1)!
    .replace(/\p{Cc}/gu, '')
    .trim();
  return /^\.{0,2}$/.test(last) ? 'download' : last;
}

const separatorOf = (path: string) => (path.includes('\\') ? '\\' : '/');
export const localPath = (folder: string, name: string) =>
  folder ? `${folder.replace(/[/\\]$/, '')}${separatorOf(folder)}${name}` : name;
export const localFolderOf = (path: string) => path.slice(0, path.lastIndexOf(separatorOf(path))) || '/';

export interface Selection {
  names: ReadonlySet<string>;
  /** Where a range begins. */
  anchor?: string;
}

export const NOTHING_SELECTED: Selection = { names: new Set() };

export function selectAt(
  { names, anchor }: Selection,
  shown: Entry[],
  name: string,
  how: { toggle?: boolean; range?: boolean },
): Selection {
  if (how.range && anchor !== undefined) {
    const ends = [anchor, name].map((end) => shown.findIndex((entry) => entry.name === end));
    if (!ends.includes(-1)) {
      const range = shown.slice(Math.min(...ends), Math.max(...ends) + 1);
      return { names: new Set(range.map((entry) => entry.name)), anchor };
    }
  }
  if (!how.toggle) return { names: new Set([name]), anchor: name };
  const toggled = new Set(names);
  if (!toggled.delete(name)) toggled.add(name);
  return { names: toggled, anchor: name };
}
