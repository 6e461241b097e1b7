import './layout.css';
import { type ReactNode, useContext, useEffect, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { classes } from './classes';
import { PageDocument } from './page-document';
import { besideButton } from './placement';

interface Props {
  /** The button that opened it. */
  anchor: HTMLElement;
  label: string;
  className?: string;
  onClose(): void;
  children: ReactNode;
}

/** Floats beside its button. It takes the focus, and goes on Escape or when a press or the focus lands outside. */
export function Popover({ anchor, label, className, onClose, children }: Props) {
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
    page.addEventListener('mousedown', outside, true);
    page.addEventListener('focusin', outside, true);
    page.addEventListener('keydown', escape, true);
    return () => {
      page.removeEventListener('mousedown', outside, true);
      page.removeEventListener('focusin', outside, true);
      page.removeEventListener('keydown', escape, true);
    };
  }, [anchor, onClose, page]);

  return createPortal(
    <div ref={ref} className={classes('yorn-popover', className)} role="dialog" aria-label={label} tabIndex={-1}>
      {children}
    </div>,
    page.body,
  );
}
