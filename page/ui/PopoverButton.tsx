import { type ReactNode, useState } from 'react';
import { IconButton } from './Button';
import { Popover } from './Popover';

interface Props {
  label: string;
  icon: ReactNode;
  disabled: boolean;
  /** Of the popover. */
  className?: string;
  children(close: () => void): ReactNode;
}

/** A button that opens and closes a popover above it. */
export function PopoverButton({ label, icon, disabled, className, children }: Props) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const open = anchor !== null && !disabled;
  const close = () => setAnchor(null);
  return (
    <>
      <IconButton
        label={label}
        disabled={disabled}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={(event) => setAnchor(open ? null : event.currentTarget)}
      >
        {icon}
      </IconButton>
      {open && (
        <Popover anchor={anchor} label={label} className={className} onClose={close}>
          {children(close)}
        </Popover>
      )}
    </>
  );
}
