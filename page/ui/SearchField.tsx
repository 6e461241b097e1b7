import './search-field.css';

interface Props {
  /** The placeholder, and the name for screen readers. */
  label: string;
  value: string;
  onChange(value: string): void;
}

/** Escape empties it. */
export function SearchField({ label, value, onChange }: Props) {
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
        if (event.key === 'Enter') event.preventDefault();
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
