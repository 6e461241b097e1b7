import { type ButtonHTMLAttributes, forwardRef } from 'react';
import { classes } from './classes';
import './controls.css';

interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  variant?: 'primary' | 'danger' | 'quiet';
}

/** Submits a form only with `type="submit"`. */
export const Button = forwardRef<HTMLButtonElement, ButtonProps>(({ variant, className, ...rest }, ref) => (
  <button
    ref={ref}
    type="button"
    className={classes('yorn-btn', variant && `yorn-btn-${variant}`, className)}
    {...rest}
  />
));

interface IconButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  /** The tooltip, and the name for screen readers. */
  label: string;
  pressed?: boolean;
}

/** A button that shows only its child, an icon or a sign. */
export const IconButton = forwardRef<HTMLButtonElement, IconButtonProps>(
  ({ label, pressed, className, ...rest }, ref) => (
    <button
      ref={ref}
      type="button"
      className={classes('yorn-icon-btn', className)}
      title={label}
      aria-label={label}
      aria-pressed={pressed}
      {...rest}
    />
  ),
);
