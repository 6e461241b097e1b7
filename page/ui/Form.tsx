import type { FormHTMLAttributes } from 'react';

type Props = Omit<FormHTMLAttributes<HTMLFormElement>, 'onSubmit'> & {
  /** Enter in a field and a button of type "submit" call it. */
  onSubmit?(): unknown;
  /** Escape calls it, which would close the window otherwise. */
  onCancel?(): void;
};

export const Form = ({ onSubmit, onCancel, ...rest }: Props) => (
  <form
    // Or the web view would refuse in its own words, without a word of what the form says.
    noValidate
    onSubmit={(event) => {
      event.preventDefault();
      void onSubmit?.();
    }}
    onKeyDown={(event) => {
      if (event.key !== 'Escape' || event.defaultPrevented || !onCancel) return;
      event.preventDefault();
      onCancel();
    }}
    {...rest}
  />
);
