import type { InputHTMLAttributes } from 'react';

interface Props extends Omit<InputHTMLAttributes<HTMLInputElement>, 'value' | 'defaultValue' | 'onBlur'> {
  value: string;
  /** On Enter, or when it is left. False puts the old value back. */
  onCommit(typed: string): boolean | void;
}

/** Keeps what is typed to itself until it is done. */
export function CommitField({ value, onCommit, ...rest }: Props) {
  return (
    <input
      key={value}
      className="yorn-input"
      spellCheck={false}
      defaultValue={value}
      onBlur={({ target }) => {
        if (target.value !== value && onCommit(target.value) === false) target.value = value;
      }}
      onKeyDown={(event) => {
        if (event.key === 'Enter') event.currentTarget.blur();
      }}
      {...rest}
    />
  );
}
