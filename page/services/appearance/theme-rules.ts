/** Matches the word in all ways in which a style sheet may write it: `url`, `\75 rl`, `u\r\00006c`. */
const spelled = (word: string) =>
  word.replace(/./g, (letter) => {
    const codes = [letter.toUpperCase(), letter].map((either) => either.charCodeAt(0).toString(16));
    return `(?:\\\\?${letter}|\\\\0*(?:${codes.join('|')})\\s*)`;
  });

const HARMLESS = `\\s*["']?(?:data:|#|%23|/\\w)`;
const ADDRESS = new RegExp(`(${spelled('url')}\\()(?!${HARMLESS})(\\s*["']?)`, 'gi');
const OTHER_LOAD = new RegExp(
  `(?<=@)${spelled('import')}|(?:${['image-set', 'image', 'src'].map(spelled).join('|')})\\(`,
  'gi',
);

/**
 * A theme's rules without what they would load from elsewhere. With `[title^="a"] { background: url(…) }` its author
 * could read what stands in any attribute, and reach into the user's own network. Pictures and fonts in the theme's own
 * text stay. Comments and texts aren't spared: where they end is for the web view alone to say.
 */
export const withoutLoads = (css: string): string => css.replace(ADDRESS, '$1$2data:,').replace(OTHER_LOAD, 'no-$&');
