// The lines of a server's log, taken apart for a table.

type LogLevel = 'error' | 'warn' | 'debug' | 'info' | 'other';

export interface LogLine {
  raw: string;
  time: string;
  level: LogLevel;
  levelLabel: string;
  event: string;
  actor: string;
  rest: string;
}

const LEVELS: Record<string, LogLevel> = {
  ERROR: 'error',
  CRITICAL: 'error',
  FATAL: 'error',
  WARN: 'warn',
  WARNING: 'warn',
  DEBUG: 'debug',
  TRACE: 'debug',
  INFO: 'info',
};

// [2024-05-01 12:00:00.123][WARNING] client — Zadi id=5 reason=x
const LINE = /^\[(\d{4}-\d{2}-\d{2}[ T][\d:.]+)\]\s*\[([A-Za-z]+)\]\s*(.*)$/s;
const EVENT = /^(\S+)\s+[—–-]\s+(.*)$/s;
/** Where a value with its name begins, as in "Zadi id=5". */
export const BEFORE_KEY = /(?<!\s)\s+(?=[^\s=]+=)/;

function levelOf(word: string, raw: string): LogLevel {
  const named = LEVELS[word];
  if (named) return named;
  if (/\b(ERROR|CRITICAL|FATAL)\b/i.test(raw)) return 'error';
  return /\b(WARN|WARNING)\b/i.test(raw) ? 'warn' : 'other';
}

function withActor(text: string): Pick<LogLine, 'actor' | 'rest'> {
  const [before] = text.split(BEFORE_KEY, 1);
  if (before && before !== text && !before.includes('='))
    return { actor: before, rest: text.slice(before.length).trimStart() };
  return text.includes('=') ? { actor: '', rest: text } : { actor: text, rest: '' };
}

export function parseLogLine(raw: string): LogLine {
  const [, time = '', word = '', text = raw] = LINE.exec(raw) ?? [];
  const levelLabel = word.toUpperCase();
  const level = levelOf(levelLabel, raw);
  if (!time) return { raw, time, level, levelLabel, event: '', actor: '', rest: raw };
  const [, event = '', remainder = text] = EVENT.exec(text) ?? [];
  return { raw, time, level, levelLabel, event, ...withActor(remainder) };
}

export type LogFilter = 'all' | 'warnings' | 'errors';

export function passesFilter({ level }: LogLine, filter: LogFilter): boolean {
  return filter === 'all' || level === 'error' || (filter === 'warnings' && level === 'warn');
}
