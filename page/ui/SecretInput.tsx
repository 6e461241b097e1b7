import { forwardRef, type InputHTMLAttributes, useImperativeHandle, useLayoutEffect, useRef } from 'react';

/**
 * React writes what is typed into the attribute `value`, and the rules of a theme could send it away letter by letter:
 * `input[value^="a"] { background: url(…) }`. Here it stays a property.
 */
export const SecretInput = forwardRef<HTMLInputElement, InputHTMLAttributes<HTMLInputElement>>(
  ({ value, ...rest }, ref) => {
    const input = useRef<HTMLInputElement>(null);
    useImperativeHandle(ref, () => input.current!);
    useLayoutEffect(() => {
      if (input.current!.value !== value) input.current!.value = String(value ?? '');
    });
    return <input ref={input} {...rest} />;
  },
);
