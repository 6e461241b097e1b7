import { type HTMLAttributes, type ReactNode, useEffect, useRef } from 'react';
import { t } from '../i18n';
import { IconButton } from './Button';
import { classes } from './classes';
import { Form } from './Form';
import './layout.css';

type Box = HTMLAttributes<HTMLDivElement>;

interface WindowLayoutProps {
  header?: ReactNode;
  /** Buttons, set at the end; put a `<Spacer />` behind those that belong at the start. */
  footer?: ReactNode;
  /** Makes the whole a form, so that Enter in a field presses the `type="submit"` button. */
  onSubmit?(): void;
  className?: string;
  children: ReactNode;
}

/** Fills a window: the content scrolls between a header and a footer that stay. */
export function WindowLayout({ header, footer, onSubmit, className, children }: WindowLayoutProps) {
  const all = {
    className: classes('yorn-layout', className),
    children: (
      <>
        {header && <header className="yorn-layout-header">{header}</header>}
        <div className="yorn-layout-content">{children}</div>
        {footer && <footer className="yorn-layout-footer">{footer}</footer>}
      </>
    ),
  };
  return onSubmit ? <Form onSubmit={onSubmit} {...all} /> : <div {...all} />;
}

/** A glass surface that groups what belongs together. */
export function Card({ title, className, children, ...rest }: Omit<Box, 'title'> & { title?: ReactNode }) {
  return (
    <section className={classes('yorn-card', className)} {...rest}>
      {title && <h2 className="yorn-card-title">{title}</h2>}
      {children}
    </section>
  );
}

export const Row = ({ className, ...rest }: Box) => <div className={classes('yorn-row', className)} {...rest} />;
export const Stack = ({ className, ...rest }: Box) => <div className={classes('yorn-stack', className)} {...rest} />;
export const Spacer = () => <span className="yorn-spacer" />;

interface NoticeProps {
  kind?: 'info' | 'success' | 'warn' | 'error';
  /** Gives it a button that puts it away. */
  onDismiss?(): void;
  children: ReactNode;
}

/** A line of feedback, or nothing when there is none; screen readers speak it when it appears. */
export function Notice({ kind = 'info', onDismiss, children }: NoticeProps) {
  if (!children) return null;
  return (
    <div className={`yorn-notice is-${kind}`} role={kind === 'error' ? 'alert' : 'status'}>
      {children}
      {onDismiss && (
        <IconButton label={t('common.close')} onClick={onDismiss}>
          ×
        </IconButton>
      )}
    </div>
  );
}

/** What stands in the middle of a place that has nothing to show yet. */
export function EmptyState({ icon, title, children }: { icon?: ReactNode; title?: ReactNode; children?: ReactNode }) {
  return (
    <div className="yorn-empty">
      {icon}
      {title && <strong>{title}</strong>}
      {children}
    </div>
  );
}

/** Turned by script, since the style sheet switches every animation off. */
export function Spinner({ label, size = 16 }: { label?: string; size?: number }) {
  const ring = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const turning = ring.current?.animate?.({ rotate: ['0deg', '360deg'] }, { duration: 900, iterations: Infinity });
    return () => turning?.cancel();
  }, []);
  return (
    <span
      ref={ring}
      className="yorn-spinner"
      style={{ width: size, height: size }}
      role={label && 'progressbar'}
      aria-label={label}
      aria-hidden={!label}
    />
  );
}
