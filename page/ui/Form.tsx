import type { FormHTMLAttributes } from 'react';

type Props = Omit<FormHTMLAttributes<HTMLFormElement>, 'onSubmit'> & {
  /** Enter in a field and a button of type "submit" call it. */
  onSubmit?(): unknown;
};

export const Form = ({ onSubmit, ...rest }: Props) => (
  <form
    onSubmit={(event) => {
      event.preventDefault();
      void onSubmit?.();
    }}
    {...rest}
  />
);
