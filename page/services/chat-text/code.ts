import type { LanguageFn } from 'highlight.js';
import hljs from 'highlight.js/lib/core';
import bash from 'highlight.js/lib/languages/bash';
import c from 'highlight.js/lib/languages/c';
import cpp from 'highlight.js/lib/languages/cpp';
import csharp from 'highlight.js/lib/languages/csharp';
import css from 'highlight.js/lib/languages/css';
import diff from 'highlight.js/lib/languages/diff';
import dockerfile from 'highlight.js/lib/languages/dockerfile';
import go from 'highlight.js/lib/languages/go';
import ini from 'highlight.js/lib/languages/ini';
import java from 'highlight.js/lib/languages/java';
import javascript from 'highlight.js/lib/languages/javascript';
import json from 'highlight.js/lib/languages/json';
import kotlin from 'highlight.js/lib/languages/kotlin';
import lua from 'highlight.js/lib/languages/lua';
import markdown from 'highlight.js/lib/languages/markdown';
import php from 'highlight.js/lib/languages/php';
import powershell from 'highlight.js/lib/languages/powershell';
import python from 'highlight.js/lib/languages/python';
import rust from 'highlight.js/lib/languages/rust';
import sql from 'highlight.js/lib/languages/sql';
import typescript from 'highlight.js/lib/languages/typescript';
import xml from 'highlight.js/lib/languages/xml';
import yaml from 'highlight.js/lib/languages/yaml';
import { CODE_LANGUAGES } from './code-languages';

const GRAMMARS: Record<string, LanguageFn> = {
  bash,
  c,
  cpp,
  csharp,
  css,
  diff,
  dockerfile,
  go,
  ini,
  java,
  javascript,
  json,
  kotlin,
  lua,
  markdown,
  php,
  powershell,
  python,
  rust,
  sql,
  typescript,
  xml,
  yaml,
};
for (const [key, grammar] of Object.entries(GRAMMARS)) hljs.registerLanguage(key, grammar);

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
