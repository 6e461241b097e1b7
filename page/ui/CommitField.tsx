import { type InputHTMLAttributes, useLayoutEffect, useRef } from 'react';

interface Props extends Omit<InputHTMLAttributes<HTMLInputElement>, 'value' | 'defaultValue' | 'onBlur'> {
  value: string;
  /** On Enter, or when it is left. False puts the old value back. */
  onCommit(typed: string): boolean | void;
}

/**
 * Keeps what is typed to itself until it is done, also when another value arrives meanwhile. Escape gives it up: closing
 * the window would store it.
 */
export function CommitField({ value, onCommit, ...rest }: Props) {
  const field = useRef<HTMLInputElement>(null);
  const shown = useRef(value);
  useLayoutEffect(() => {
    const input = field.current!;
    const isTyping = input === document.activeElement && input.value !== shown.current;
    if (!isTyping) input.value = value;
    shown.current = value;
  }, [value]);
  return (
    <input
      ref={field}
      className="yorn-input"
      spellCheck={false}
      defaultValue={value}
      onBlur={({ target }) => {
        if (target.value !== value && onCommit(target.value) === false) target.value = value;
      }}
      onKeyDown={(event) => {
        const input = event.currentTarget;
        if (event.key === 'Enter') input.blur();
        if (event.key !== 'Escape' || input.value === value) return;
        event.preventDefault();
        input.value = value;
      }}
      {...rest}
    />
  );
}
