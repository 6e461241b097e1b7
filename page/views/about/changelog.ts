import { writtenDate } from '../../ui/texts';

export const KINDS = ['important', 'added', 'changed', 'fixed'] as const;
export type Kind = (typeof KINDS)[number];

export interface Release {
  version: string;
  date: string | null;
  entries: { kind: Kind; text: string }[];
}

const SIGNS: Record<string, Kind> = { '+': 'added', '-': 'fixed', '*': 'changed', '!': 'important' };
const RULE = /^\s*[=\-_]{5,}\s*$/;
// "4.3.3:", "v1.2.3-beta.1 (2026-01-10):", "1.2 – March:"
const HEADER = /^v?(\d+(?:\.\d+){1,3}(?:[-+][\w.]+)?)\s*(?:[([]([^)\]]*)[)\]])?\s*(?:[-–]\s*(.*?))?\s*:\s*$/;

/** The newest release comes first in the text, and here. */
export function parseChangelog(text: string): Release[] {
  const releases: Release[] = [];
  for (const line of text.replace(/^\uFEFF/, '').split(/\r?\n/)) {
    if (!line.trim() || RULE.test(line)) continue;
    const header = HEADER.exec(line);
    if (header) {
      const [, version, bracketed, dashed] = header;
      releases.push({ version, date: (bracketed ?? dashed)?.trim() || null, entries: [] });
      continue;
    }
    const entries = releases.at(-1)?.entries;
    if (!entries) continue;
    const written = line.trim();
    const kind = /^\S(\s|$)/.test(written) ? SIGNS[written[0]] : undefined;
    if (kind) entries.push({ kind, text: written.slice(1).trim() });
    else if (entries.length > 0) entries.at(-1)!.text += ` ${written}`;
    else entries.push({ kind: 'changed', text: written });
  }
  return releases;
}

/** "2026-01-10" and "10.1.2026" in the user's own form; other dates as they stand. */
export function shownDate(date: string): string {
  const iso = /^(\d{4})-(\d{2})-(\d{2})$/.exec(date);
  const german = /^(\d{1,2})\.(\d{1,2})\.(\d{4})$/.exec(date);
  const [year, month, day] = (iso ? iso.slice(1) : german ? german.slice(1).reverse() : []).map(Number);
  if (!year) return date;
  return writtenDate(new Date(year, month - 1, day), 'longDate');
}
