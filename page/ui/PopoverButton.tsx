import './layout.css';
import { type ReactNode, useContext, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { IconButton } from './Button';
import { classes } from './classes';
import { PageDocument } from './page-document';
import { besideButton } from './placement';

interface Props {
  label: string;
  icon: ReactNode;
  disabled: boolean;
  /** Of the popover. */
  className?: string;
  children(close: () => void): ReactNode;
}

type PopoverProps = Pick<Props, 'label' | 'className'> & { anchor: HTMLElement; onClose(): void; children: ReactNode };

/** Floats beside its button. It takes the focus, and goes on Escape or when a press or the focus lands outside. */
function Popover({ anchor, label, className, onClose, children }: PopoverProps) {
  const page = useContext(PageDocument);
  const ref = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const box = ref.current!;
    const place = () => {
      box.style.maxHeight = '';
      const { left, top, height } = besideButton(anchor.getBoundingClientRect(), box.getBoundingClientRect());
      Object.assign(box.style, { left: `${left}px`, top: `${top}px`, maxHeight: `${height}px` });
    };
    place();
    box.focus();
    const view = page.defaultView!;
    view.addEventListener('resize', place);
    return () => view.removeEventListener('resize', place);
  }, [anchor, page]);

  useEffect(() => {
    const outside = (event: Event) => {
      if (!event.composedPath().some((it) => it === ref.current || it === anchor)) onClose();
    };
    const escape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      anchor.focus();
      onClose();
    };
    const listening = new AbortController();
    const first = { capture: true, signal: listening.signal };
    page.addEventListener('mousedown', outside, first);
    page.addEventListener('focusin', outside, first);
    page.addEventListener('keydown', escape, first);
    return () => listening.abort();
  }, [anchor, onClose, page]);

  return createPortal(
    <div ref={ref} className={classes('yorn-popover', className)} role="dialog" aria-label={label} tabIndex={-1}>
      {children}
    </div>,
    page.body,
  );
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
