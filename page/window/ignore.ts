import { reportError } from './renderer-errors';

const PAUSE_MS = 1000;
let last = { words: '', at: -Infinity };

/** Drops what the user did. Whoever hears "my click does nothing" finds the reason in the program's log, at "debug". */
export function ignore(event: Event, why: string): void {
  event.preventDefault();
  event.stopImmediatePropagation();
  const words = `${event.type}: ${why}`;
  const isNews = words !== last.words || event.timeStamp - last.at > PAUSE_MS; // a held key comes thirty times a second
  last = { words, at: event.timeStamp };
  if (isNews) void reportError('ignored', words);
}
