import './master-detail.css';
import type { ReactNode } from 'react';
import { formatCount } from './amounts';
import { classes } from './classes';
import { lineOf } from './texts';
import { WindowLayout } from './layout';

interface Props {
  heading: string;
  count: number;
  /** The search field, the list and its buttons. */
  side: ReactNode;
  /** Feedback; it stays in sight above the footer. */
  notice?: ReactNode;
  footer: ReactNode;
  onSubmit?(): void;
  children: ReactNode;
}

/** A window with a list at its side and the chosen entry beside it. */
export function MasterDetail({ heading, count, side, notice, footer, onSubmit, children }: Props) {
  return (
    <WindowLayout className="is-split" footer={footer} onSubmit={onSubmit}>
      <aside className="yorn-master" aria-label={heading}>
        <h2>
          {heading} <Badge>{count}</Badge>
        </h2>
        {side}
      </aside>
      <div className="yorn-detail">
        <div className="yorn-detail-content yorn-layout-content">{children}</div>
        <div className="yorn-detail-notice">{notice}</div>
      </div>
    </WindowLayout>
  );
}

/** What somebody wrote, in a place where it is cut off at the end of its line. */
export const OneLine = ({ children }: { children: ReactNode }) => (
  <span className="yorn-ellipsis" dir="auto">
    {typeof children === 'string' ? lineOf(children) : children}
  </span>
);

/** A name above a smaller line, as in a list's row. */
export function TwoLines({ name, children }: { name: string; children: ReactNode }) {
  return (
    <span className="yorn-two-lines">
      <OneLine>{name}</OneLine>
      <span className="yorn-hint yorn-ellipsis" dir="auto">
        {typeof children === 'string' ? lineOf(children) : children}
      </span>
    </span>
  );
}

export function Badge({ kind, children }: { kind?: 'accent' | 'success' | 'error'; children: ReactNode }) {
  return (
    <span className={classes('yorn-badge', kind && `is-${kind}`)} dir="auto">
      {typeof children === 'number' ? formatCount(children) : children}
    </span>
  );
}
