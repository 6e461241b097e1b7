import { readText } from '../../lib/settings';

export const HIGHLIGHT_NAME_KEY = 'orvane.settings.chat.highlightName';
const HIGHLIGHT_WORDS_KEY = 'orvane.settings.chat.highlightWords';

export const highlightWords = () => readText(HIGHLIGHT_WORDS_KEY)?.split(/[\n,]/) ?? [];

/** Whether the text holds one of the words or the nickname as a whole word. */
export function isHighlighted(text: string, words: string[], ownNickname = ''): boolean {
  const wanted = [...words, ownNickname]
    .map((word) => word.trim().replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'))
    .filter(Boolean);
  return (
    wanted.length > 0 && new RegExp(`(?<![\\p{L}\\p{N}_])(${wanted.join('|')})(?![\\p{L}\\p{N}_])`, 'iu').test(text)
  );
}
