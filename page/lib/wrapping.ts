import { tagsOf } from './tags';

// The blocks of the scripts that run from right to left, and the marks that turn the direction.
const TURNS = /[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC\u{10800}-\u{10FFF}\u{1E800}-\u{1EFFF}\p{Bidi_Control}]/u;
const LONG_WORD = /[^ \n]{100}/;

function withoutTags(text: string): string {
  const tags = tagsOf(text);
  return [...tags, undefined].map((tag, at) => text.slice(tags[at - 1]?.end, tag?.start)).join('');
}

/**
 * The web view needs time by the cube of a word's length to wrap one whose direction keeps changing: seconds for two
 * thousand letters. Such a text has to be allowed to break after any letter, which is quick.
 */
function isSlowToWrap(text: string): boolean {
  return (document.dir === 'rtl' || TURNS.test(text)) && (LONG_WORD.test(text) || LONG_WORD.test(withoutTags(text)));
}

/**
 * The class for an element that wraps these texts of others. One that lasts while its texts change takes it as its key
 * too: where the class comes together with the text, the web view still wraps the slow way.
 */
export const wrapping = (...texts: unknown[]) => (isSlowToWrap(texts.join(' ')) ? 'yorn-breaks-anywhere' : undefined);
