import type { FormHTMLAttributes } from 'react';

type Props = Omit<FormHTMLAttributes<HTMLFormElement>, 'onSubmit'> & {
  /** Enter in a field and a button of type "submit" call it. */
  onSubmit?(): unknown;
  /** Escape calls it, which would close the window otherwise. */
  onCancel?(): void;
};

/**
 * Finds what isn't wholly a number in a field for one, such as "30m" or "1.000". Its value may be empty, which can stand
 * for "for ever", or only a beginning.
 */
export function hasUnclearNumber(form: HTMLFormElement): boolean {
  const field = [...form.querySelectorAll('input')].find(
    ({ validity, dataset }) => validity.badInput || dataset.unclear,
  );
  field?.focus();
  return field !== undefined;
}

export const Form = ({ onSubmit, onCancel, ...rest }: Props) => (
  <form
    // Or the web view would refuse in its own words, without a word of what the form says.
    noValidate
    onSubmit={(event) => {
      event.preventDefault();
      if (!hasUnclearNumber(event.currentTarget)) void onSubmit?.();
    }}
    onKeyDown={(event) => {
      if (event.key !== 'Escape' || event.defaultPrevented || !onCancel) return;
      event.preventDefault();
      onCancel();
    }}
    {...rest}
  />
);
