import type { ComponentProps, FormHTMLAttributes, ReactNode } from 'react';
import { t } from '../i18n';
import { Button } from './Button';

type Props = Omit<FormHTMLAttributes<HTMLFormElement>, 'onSubmit'> & {
  /** Enter in a field and a button of type "submit" call it. */
  onSubmit?(): unknown;
  /** Escape calls it, which would close the window otherwise. */
  onCancel?(): void;
};

/**
 * Finds what must be put right first. What isn't wholly a number, such as "30m" or "1.000", may have the value "", which
 * can stand for "for ever"; a password or a choice may have been lost since it was made.
 */
export function hasUnclearField(form: HTMLFormElement): boolean {
  const field = [...form.querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')].find(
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
      event.stopPropagation(); // a dialog lies in the form that has opened it
      if (!hasUnclearField(event.currentTarget)) void onSubmit?.();
    }}
    onKeyDown={(event) => {
      if (event.key !== 'Escape' || event.defaultPrevented || !onCancel) return;
      event.preventDefault();
      onCancel();
    }}
    {...rest}
  />
);

interface ButtonsProps {
  /** What handing it in does. */
  label: ReactNode;
  busy?: boolean;
  /** What was handed in can still be taken back, or the server has it: then the form can only be closed. */
  isSent?: boolean;
  /** Whether it can be handed in. */
  ready?: boolean;
  danger?: boolean;
  /** Without it the form can't be given up. */
  onCancel?(): void;
  /** What else can be done, between the two. */
  children?: ReactNode;
}

/** The end of a form: the button that gives it up, and the one that Enter presses. */
export function FormButtons({ label, busy = false, isSent, ready = true, danger, onCancel, children }: ButtonsProps) {
  return (
    <>
      {onCancel && (
        <Button disabled={busy && isSent === undefined} onClick={onCancel}>
          {t(isSent ? 'common.close' : 'common.cancel')}
        </Button>
      )}
      {children}
      <Button type="submit" variant={danger ? 'danger' : 'primary'} disabled={busy || !ready}>
        {label}
      </Button>
    </>
  );
}

/** Whoever presses it writes on: the keyboard stays in its field. */
export const ApplyButton = ({ disabled, onClick }: Pick<ComponentProps<typeof Button>, 'disabled' | 'onClick'>) => (
  <Button disabled={disabled} onMouseDown={(event) => event.preventDefault()} onClick={onClick}>
    {t('common.apply')}
  </Button>
);
