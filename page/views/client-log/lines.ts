// The program's log, as its viewer reads it.
export type Level = 'ERROR' | 'WARN' | 'INFO' | 'DEBUG' | 'TRACE' | 'OTHER';
export type Filter = 'all' | 'warn' | 'error';

export interface Line {
  index: number;
  /** "" for a line that goes on with the one before. */
  time: string;
  level: Level;
  text: string;
}

const STAMPED =
  /^\[(\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}(?:\.\d+)?)\]\s+\[(ERROR|WARN|WARNING|INFO|DEBUG|TRACE)\] ?(.*)$/;

export function parseLog(text: string): Line[] {
  const written = text.split(/\r?\n/);
  if (written.at(-1) === '') written.pop();
  let level: Level = 'OTHER';
  return written.map((line, index) => {
    const found = STAMPED.exec(line);
    if (!found) return { index, time: '', level, text: line };
    level = found[2] === 'WARNING' ? 'WARN' : (found[2] as Level);
    return { index, time: found[1], level, text: found[3] };
  });
}

export const countOf = (lines: Line[], wanted: Level) =>
  lines.filter(({ time, level }) => time && level === wanted).length;

const LEVELS: Record<Filter, Level[] | null> = { all: null, warn: ['WARN', 'ERROR'], error: ['ERROR'] };

export function filtered(lines: Line[], filter: Filter, search: string): Line[] {
  const levels = LEVELS[filter];
  const wanted = search.trim().toLowerCase();
  return lines.filter(
    ({ level, text, time }) =>
      (!levels || levels.includes(level)) && (!wanted || text.toLowerCase().includes(wanted) || time.includes(wanted)),
  );
}

export const written = (lines: Line[]) =>
  lines.map(({ time, level, text }) => (time ? `[${time}] [${level}] ${text}` : text)).join('\n');
