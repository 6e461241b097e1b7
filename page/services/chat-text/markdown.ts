import { isCode, replacePairs, tagsOf } from '../../lib/tags';
import { withoutPunctuation } from './links';

const BACKTICKS = /```([^]*?)```|`([^`\n]+)`/g;
const LINK = /(!?)\[([^[\]\n]*)\]\((https?:\/\/(?:[^\s\0()[\]]|\([^\s\0()[\]]*\))+)\)/gi;
const BARE_LINK = /(?<=^|[\s(])https?:\/\/[^\s\0[\]]+/gi;

const RULES: [RegExp, string][] = [
  [/^#{1,6} (.+)$/gm, '[b]$1[/b]'],
  [/^> (.+)$/gm, '[i]$1[/i]'],
  [/^(?:-{3,}|\*{3,}|_{3,})[ \t]*$/gm, '[hr]'],
  [/\*\*(.+?)\*\*/g, '[b]$1[/b]'],
  // An underscore inside a word, as in my_file_name, is part of the word.
  [/(?<![\p{L}\p{N}_])__((?:(?!__).)+)__(?![\p{L}\p{N}])/gu, '[b]$1[/b]'],
  [/~~(.+?)~~/g, '[s]$1[/s]'],
  [/(?<!\*)\*(?! )([^*\n]+)(?<! )\*(?!\*)/g, '[i]$1[/i]'],
  [/(?<![\p{L}\p{N}_])_(?! )([^_\n]+)(?<! )_(?![\p{L}\p{N}_])/gu, '[i]$1[/i]'],
  [/^([ \t]*)[-*+] /gm, '$1• '],
];

function codeBlock(fenced: string): string {
  const language = /^[\w+#.-]{1,24}(?=\n)/.exec(fenced)?.[0] ?? '';
  const code = fenced.slice(language.length).replace(/^\n|\n$/g, '');
  return `[codeblock${language && `=${language}`}]${code}[/codeblock]`;
}

/** Whichever kind of code begins first holds: backticks in "[code]" stay, and so do tags between backticks. */
function setCodeAside(text: string, aside: (piece: string) => string): string {
  const tagged = tagsOf(text).filter((tag) => isCode(tag) && tag.closer);
  const backticks = new RegExp(BACKTICKS);
  let [result, done, next] = ['', 0, 0];
  let quoted = backticks.exec(text);
  for (;;) {
    while (tagged[next]?.start < done) next++;
    if (quoted && quoted.index < done) {
      backticks.lastIndex = done;
      quoted = backticks.exec(text);
    }
    const tag = tagged.at(next);
    if (quoted && (!tag || quoted.index < tag.start)) {
      result += text.slice(done, quoted.index) + aside(quoted[2] ? `[code]${quoted[2]}[/code]` : codeBlock(quoted[1]));
      done = quoted.index + quoted[0].length;
    } else if (tag) {
      result += text.slice(done, tag.start) + aside(text.slice(tag.start, tag.closer!.end));
      done = tag.closer!.end;
    } else {
      return result + text.slice(done);
    }
  }
}

export function markdownToBbcode(markdown: string): string {
  const pieces: string[] = [];
  const putBack = (text: string) => text.replace(/\0MD(\d+)\0/g, (_, index) => pieces[index]);
  const aside = (piece: string) => `\0MD${pieces.push(putBack(piece)) - 1}\0`;

  let text = setCodeAside(markdown.replaceAll('\0', ''), aside);
  text = replacePairs(
    text,
    () => true,
    (pair) => aside(pair.whole),
  );
  text = text.replace(LINK, (_, image, label, address) =>
    aside(image ? `[img]${address}[/img]` : `[url=${address}]${label || address}[/url]`),
  );
  text = text.replace(BARE_LINK, (found) => {
    const address = withoutPunctuation(found);
    return aside(`[url]${address}[/url]`) + found.slice(address.length);
  });
  return putBack(RULES.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text));
}
