import './modal.css';
import { type KeyboardEvent, type ReactNode, useContext, useEffect, useId, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { t } from '../i18n';
import { mainKeyOf } from '../lib/keys';
import { isElement } from '../lib/pages';
import { IconButton } from './Button';
import { Form } from './Form';
import { PageDocument } from './page-document';
import { SpriteIcon } from './SpriteIcon';

interface Props {
  title: string;
  icon?: string;
  /** Escape, the close button and the backdrop call it. Without it the dialog can't be dismissed. */
  onClose?: () => void;
  /** Escape calls this in its place, where the dialog has a "Cancel" that does more than close it. */
  onCancel?: () => void;
  /** Enter in a field and a button of type "submit" call it. */
  onSubmit?: () => void;
  footer?: ReactNode;
  role?: 'dialog' | 'alertdialog';
  width?: number;
  className?: string;
  /** For one that comes unasked: the focus stays where it is. */
  leavesFocus?: boolean;
  children: ReactNode;
}

const FOCUSABLE = ':is(button, input, select, textarea, a[href], [tabindex]):not(:disabled, [tabindex="-1"])';
/** Never a "no" or a "yes, delete": the next Enter would press it. */
const ANSWER = `.modal-body ${FOCUSABLE}, .modal-footer .yorn-btn-primary:enabled`;

/** Nobody who writes looks up sooner. */
const REST_MS = 1000;

/** What is above a dialog, such as a list of its own, comes after it in the page. */
const isFieldBeneath = (target: EventTarget | null, dialog: HTMLElement) =>
  isElement(target) &&
  target.matches('textarea, input') &&
  (dialog.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_PRECEDING) !== 0;

/** What makes the user silent or deaf can be pressed beneath a dialog too; what lets others hear them again can't. */
const SILENCING = '.is-silencing[aria-pressed="false"]:enabled';

export const hasModal = () => document.querySelector('.modal') !== null;

/** The Tab key would leave the dialog, and "select all" would mark the window behind it. */
function keepKeysInside(event: KeyboardEvent<HTMLElement>): void {
  const isText = (event.target as Element).matches('textarea, input:not([type="checkbox"], [type="radio"])');
  if (event.ctrlKey && mainKeyOf(event) === 'a' && !isText) event.preventDefault();
  if (event.key !== 'Tab') return;
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(FOCUSABLE)];
  if (event.shiftKey) stops.reverse();
  const { activeElement } = event.currentTarget.ownerDocument;
  if (activeElement !== stops.at(-1) && activeElement !== event.currentTarget) return;
  event.preventDefault();
  stops[0]?.focus();
}

/** A dialog above the window. The focus starts at `autoFocus` or the first control, and returns when it closes. */
export function Modal({
  title,
  icon,
  onClose,
  onCancel = onClose,
  onSubmit,
  footer,
  role = 'dialog',
  children,
  ...rest
}: Props) {
  const { width, className, leavesFocus } = rest;
  const page = useContext(PageDocument);
  const titleId = useId();
  const box = useRef<HTMLDivElement>(null);
  const pressedBeside = useRef(false);
  const [opener] = useState(() => page.activeElement as HTMLElement | null);
  /** When a key was last pressed beneath it. Somebody may be writing as it comes. */
  const typedAt = useRef(performance.now());

  useEffect(() => {
    const dialog = box.current!;
    if (!leavesFocus && !dialog.contains(page.activeElement)) {
      (dialog.querySelector<HTMLElement>(`:is(.modal-body, .modal-footer) ${FOCUSABLE}`) ?? dialog).focus();
    }
    return () => {
      if (!dialog.isConnected && page.activeElement === page.body) opener?.focus();
    };
  }, [opener, page, leavesFocus]);

  useEffect(() => {
    const isTopmost = () => [...page.querySelectorAll('.modal')].at(-1) === box.current;
    /** Enter sends nothing from beneath. After a pause it means the dialog; who types on hasn't seen that yet. */
    const onKeyBeneath = (event: globalThis.KeyboardEvent) => {
      if (!isTopmost() || !isFieldBeneath(event.target, box.current!)) return;
      if (event.key !== 'Enter' || event.isComposing || event.keyCode === 229 || event.shiftKey)
        return void (typedAt.current = performance.now());
      event.preventDefault();
      event.stopPropagation();
      if (performance.now() - typedAt.current > REST_MS)
        (box.current!.querySelector<HTMLElement>(ANSWER) ?? box.current!).focus();
    };
    page.addEventListener('keydown', onKeyBeneath, true);
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || !isTopmost()) return;
      event.preventDefault(); // the dialog beneath hears it too, and by then it is the topmost
      event.stopPropagation();
      onCancel?.();
    };
    page.addEventListener('keydown', onKey);
    return () => {
      page.removeEventListener('keydown', onKeyBeneath, true);
      page.removeEventListener('keydown', onKey);
    };
  }, [onCancel, page]);

  return createPortal(
    <div
      className="modal-backdrop"
      // Not at the press: the pointer would go on with what lies behind, and could drag a person to another channel.
      onMouseDown={({ target, currentTarget, detail }) => {
        // The second press of a double click belongs to the button that opened the dialog.
        pressedBeside.current = target === currentTarget && detail < 2;
      }}
      onClick={({ target, currentTarget, clientX, clientY }) => {
        if (target !== currentTarget || !pressedBeside.current) return;
        const silencing = page.elementsFromPoint(clientX, clientY).find((beneath) => beneath.matches(SILENCING));
        if (silencing) (silencing as HTMLElement).click();
        else onClose?.();
      }}
      onContextMenu={(event) => event.stopPropagation()} // what opened it may have a menu of its own
    >
      <div
        ref={box}
        className={className ? `modal ${className}` : 'modal'}
        style={{ width }}
        role={role}
        aria-modal
        aria-labelledby={titleId}
        tabIndex={-1}
        onKeyDown={keepKeysInside}
      >
        <Form onSubmit={onSubmit}>
          <div className="modal-header">
            {icon && <SpriteIcon id={icon} size={18} />}
            <h2 id={titleId}>{title}</h2>
            {onClose && (
              <IconButton className="modal-close" label={t('common.close')} onClick={onClose}>
                ×
              </IconButton>
            )}
          </div>
          <div className="modal-body">{children}</div>
          {footer && <div className="modal-footer">{footer}</div>}
        </Form>
      </div>
    </div>,
    page.body,
  );
}
