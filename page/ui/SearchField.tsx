import './search-field.css';

interface Props {
  /** The placeholder, and the name for screen readers. */
  label: string;
  value: string;
  /** The search begins with Enter: it submits the form around the field. */
  submits?: boolean;
  onChange(value: string): void;
}

/** Escape empties it. */
export function SearchField({ label, value, submits, onChange }: Props) {
  return (
    <input
      className="yorn-input yorn-search"
      type="search"
      spellCheck={false}
      placeholder={label}
      aria-label={label}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !submits) event.preventDefault();
        if (event.key !== 'Escape' || !value) return;
        event.preventDefault();
        onChange('');
      }}
    />
  );
}

/** Whether one of the texts holds what was typed; nothing typed matches all. */
export function matchesSearch(typed: string, ...texts: (string | undefined)[]): boolean {
  const wanted = typed.trim().toLowerCase();
  return !wanted || texts.some((text) => text?.toLowerCase().includes(wanted));
}

/** The text in pieces; every second one matches the search. */
export function pieces(text: string, search: string): string[] {
  const wanted = search.trim().toLowerCase();
  if (!wanted) return [text];
  const found: string[] = [];
  const lower = text.toLowerCase();
  // A letter that grows when it is lowered would shift all that follows.
  if (lower.length !== text.length) return [text];
  let from = 0;
  for (let at; (at = lower.indexOf(wanted, from)) >= 0; from = at + wanted.length)
    found.push(text.slice(from, at), text.slice(at, at + wanted.length));
  return [...found, text.slice(from)];
}

export const Marked = ({ text, search }: { text: string; search: string }) =>
  pieces(text, search).map((piece, at) => (at % 2 ? <mark key={at}>{piece}</mark> : piece));
