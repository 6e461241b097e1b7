import './modal.css';
import { type FormEvent, type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useI18n } from '../i18n';
import { SpriteIcon } from './SpriteIcon';

interface Props {
  title: string;
  icon?: string;
  /** Escape, the close button and the backdrop call it. Without it the dialog can't be dismissed. */
  onClose?: () => void;
  /** Enter in a field and a button of type "submit" call it. */
  onSubmit?: () => void;
  footer?: ReactNode;
  role?: 'dialog' | 'alertdialog';
  width?: number;
  className?: string;
  children: ReactNode;
}

const FOCUSABLE = ':is(button, input, select, textarea, a[href], [tabindex]):not(:disabled, [tabindex="-1"])';

function keepTabInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab') return;
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(FOCUSABLE)];
  if (event.shiftKey) stops.reverse();
  if (document.activeElement !== stops.at(-1) && document.activeElement !== event.currentTarget) return;
  event.preventDefault();
  stops[0]?.focus();
}

/** A dialog above the window. The focus starts at `autoFocus` or the first control, and returns when it closes. */
export function Modal({ title, icon, onClose, onSubmit, footer, role = 'dialog', width, className, children }: Props) {
  const { t } = useI18n();
  const titleId = useId();
  const box = useRef<HTMLFormElement>(null);
  const [opener] = useState(() => document.activeElement as HTMLElement | null);

  useEffect(() => {
    const form = box.current!;
    if (!form.contains(document.activeElement)) {
      (form.querySelector<HTMLElement>(`:is(.modal-body, .modal-footer) ${FOCUSABLE}`) ?? form).focus();
    }
    return () => {
      if (!form.isConnected && document.activeElement === document.body) opener?.focus();
    };
  }, [opener]);

  useEffect(() => {
    const onKey = (event: globalThis.KeyboardEvent) => {
      const topmost = [...document.querySelectorAll('.modal')].at(-1);
      if (event.key !== 'Escape' || event.defaultPrevented || topmost !== box.current) return;
      event.stopPropagation();
      onClose?.();
    };
    document.addEventListener('keydown', onKey, true);
    return () => document.removeEventListener('keydown', onKey, true);
  }, [onClose]);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onSubmit?.();
  };

  return createPortal(
    <div className="modal-backdrop" onMouseDown={(event) => event.target === event.currentTarget && onClose?.()}>
      <form
        ref={box}
        className={className ? `modal ${className}` : 'modal'}
        style={{ width }}
        role={role}
        aria-modal
        aria-labelledby={titleId}
        tabIndex={-1}
        onKeyDown={keepTabInside}
        onSubmit={submit}
      >
        <header className="modal-header">
          {icon && <SpriteIcon id={icon} size={18} />}
          <h2 id={titleId}>{title}</h2>
          {onClose && (
            <button type="button" className="modal-close" aria-label={t('common.close')} onClick={onClose}>
              ×
            </button>
          )}
        </header>
        <div className="modal-body">{children}</div>
        {footer && <footer className="modal-footer">{footer}</footer>}
      </form>
    </div>,
    document.body,
  );
}
