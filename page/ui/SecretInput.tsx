import { forwardRef, type InputHTMLAttributes, useImperativeHandle, useLayoutEffect, useReducer, useRef } from 'react';

/**
 * React writes what is typed into the attribute `value`, and the rules of a theme could send it away letter by letter:
 * `input[value^="a"] { background: url(…) }`. Here it stays a property.
 */
export const SecretInput = forwardRef<HTMLInputElement, InputHTMLAttributes<HTMLInputElement>>(
  ({ value, onChange, ...rest }, ref) => {
    const input = useRef<HTMLInputElement>(null);
    const [, lookAgain] = useReducer((count: number) => count + 1, 0);
    useImperativeHandle(ref, () => input.current!);
    useLayoutEffect(() => {
      if (input.current!.value !== value) input.current!.value = String(value ?? '');
    });
    return (
      <input
        ref={input}
        onChange={(event) => {
          onChange?.(event);
          lookAgain(); // whoever holds the value may have refused the letter
        }}
        {...rest}
      />
    );
  },
);
