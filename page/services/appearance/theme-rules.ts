/** Matches the word in all ways in which a style sheet may write it: `url`, `\75 rl`, `u\r\00006c`. */
const spelled = (word: string) =>
  word.replace(/./g, (letter) => {
    const codes = [letter.toUpperCase(), letter].map((either) => either.charCodeAt(0).toString(16));
    return `(?:\\\\?${letter}|\\\\0*(?:${codes.join('|')})\\s*)`;
  });

const HARMLESS = `\\s*["']?(?:#|%23|/\\w)`;
const ADDRESS = new RegExp(`(${spelled('url')}\\()(?!${HARMLESS})(\\s*["']?)`, 'gi');
const OTHER_LOAD = new RegExp(
  `(?<=@)${spelled('import')}|(?:${['image-set', 'image', 'src'].map(spelled).join('|')})\\(`,
  'gi',
);

const within = (id: string) =>
  `yorn-theme://localhost/${encodeURIComponent(id).replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)}/`;

/**
 * A theme's rules, with all that they load coming from the theme itself. With `[title^="a"] { background: url(…) }` its
 * author could otherwise read what stands in any attribute, and reach into the user's own network. Comments and texts
 * aren't spared: where they end is for the web view alone to say.
 */
export const withOwnLoads = (css: string, id: string): string =>
  css.replace(ADDRESS, (_, start: string, quote: string) => start + quote + within(id)).replace(OTHER_LOAD, 'no-$&');
