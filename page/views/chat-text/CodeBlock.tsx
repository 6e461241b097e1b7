import { useEffect, useMemo, useRef, useState } from 'react';
import { codeLanguage, highlightCode } from '../../services/chat-text/code';

/** Coloured only once it is in view: a block can be written to be slow, and a chat can be filled with them. */
export default function CodeBlock({ text, language: wanted }: { text: string; language: string }) {
  const block = useRef<HTMLPreElement>(null);
  const [seen, setSeen] = useState(false);
  useEffect(() => {
    if (seen) return;
    const watcher = new IntersectionObserver((changes) => changes.some((it) => it.isIntersecting) && setSeen(true));
    watcher.observe(block.current!);
    return () => watcher.disconnect();
  }, [seen]);

  const language = codeLanguage(wanted);
  const html = useMemo(() => seen && language && highlightCode(text, language.key), [seen, text, language]);
  const className = language ? `hljs language-${language.key}` : 'hljs';
  return (
    <pre ref={block} className="chat-code">
      {language && <span className="chat-code-lang" data-name={language.name} />}
      {html ? (
        <code className={className} dangerouslySetInnerHTML={{ __html: html }} />
      ) : (
        <code className={className}>{text}</code>
      )}
    </pre>
  );
}
