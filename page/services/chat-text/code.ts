import hljs from 'highlight.js/lib/common';
import dockerfile from 'highlight.js/lib/languages/dockerfile';
import powershell from 'highlight.js/lib/languages/powershell';
import { CODE_LANGUAGES } from './code-languages';

hljs.registerLanguage('dockerfile', dockerfile);
hljs.registerLanguage('powershell', powershell);

// Some grammars need time by the square of a line's length, and anybody can send a line.
const LONGEST_BLOCK = 8192;
const LONGEST_LINE = 300;

export function codeLanguage(languageOrAlias: string): { key: string; name: string } | undefined {
  const wanted = languageOrAlias.trim().toLowerCase();
  const grammar = wanted && hljs.getLanguage(wanted);
  return CODE_LANGUAGES.find(({ key }) => hljs.getLanguage(key) === grammar);
}

/** HTML, escaped by the highlighter. Without it the code is shown plain. */
export function highlightCode(code: string, language: string): string | undefined {
  if (code.length > LONGEST_BLOCK || code.split('\n').some((line) => line.length > LONGEST_LINE)) return undefined;
  try {
    return hljs.highlight(code, { language, ignoreIllegals: true }).value;
  } catch {
    return undefined;
  }
}
