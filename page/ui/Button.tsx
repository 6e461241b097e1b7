import { type ButtonHTMLAttributes, forwardRef, type MouseEvent, type MouseEventHandler } from 'react';
import { classes } from './classes';
import { LineIcon, type LineIconName } from './LineIcon';
import './controls.css';

/** The second click of a double click would hit what the first has put there: the next row's button, or a "yes". */
export const onFirstClick = (act?: MouseEventHandler<HTMLButtonElement>) => (event: MouseEvent<HTMLButtonElement>) => {
  if (event.detail > 1) event.preventDefault();
  else act?.(event);
};

interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  variant?: 'primary' | 'danger' | 'quiet';
}

/** Submits a form only with `type="submit"`. */
export const Button = forwardRef<HTMLButtonElement, ButtonProps>(({ variant, className, onClick, ...rest }, ref) => (
  <button
    ref={ref}
    type="button"
    className={classes('yorn-btn', variant && `yorn-btn-${variant}`, className)}
    onClick={variant === 'danger' ? onFirstClick(onClick) : onClick}
    {...rest}
  />
));

interface IconButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  /** The tooltip, and the name for screen readers. */
  label: string;
  /** Any other picture or sign is its child. */
  icon?: LineIconName;
  pressed?: boolean;
}

/** A button without words. */
export const IconButton = forwardRef<HTMLButtonElement, IconButtonProps>(
  ({ label, icon, pressed, className, children, ...rest }, ref) => (
    <button
      ref={ref}
      type="button"
      className={classes('yorn-icon-btn', className)}
      title={label}
      aria-label={label}
      aria-pressed={pressed}
      {...rest}
    >
      {icon ? <LineIcon name={icon} /> : children}
    </button>
  ),
);

/** A bin. It removes at the first click only: by the second one, the next row may have moved up. */
export const RemoveButton = ({ label, disabled, onClick }: Pick<IconButtonProps, 'label' | 'disabled' | 'onClick'>) => (
  <IconButton icon="trash" label={label} disabled={disabled} onClick={onFirstClick(onClick)} />
);
