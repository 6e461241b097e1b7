import { useMemo } from 'react';
import { codeLanguage, highlightCode } from '../../services/chat-text/code';
import { useSeen } from '../../ui/use-seen';

/** Coloured only once it is in view: a block can be written to be slow, and a chat can be filled with them. */
export default function CodeBlock({ text, language: wanted }: { text: string; language: string }) {
  const { seen, place } = useSeen();
  const language = codeLanguage(wanted);
  const html = useMemo(() => seen && language && highlightCode(text, language.key), [seen, text, language]);
  const className = language ? `hljs language-${language.key}` : 'hljs';
  return (
    <pre ref={place} className="chat-code">
      {language && <span className="chat-code-lang" data-name={language.name} />}
      {html ? (
        <code className={className} dangerouslySetInnerHTML={{ __html: html }} />
      ) : (
        <code className={className}>{text}</code>
      )}
    </pre>
  );
}
