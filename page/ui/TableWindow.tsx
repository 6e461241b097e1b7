import './table-window.css';
import type { ReactNode } from 'react';
import { WindowLayout } from './layout';

interface Props {
  /** Search, filters and what acts on the whole list. */
  toolbar: ReactNode;
  /** Feedback above the table. */
  notice?: ReactNode;
  /** The chosen row's details, or a form. */
  detail?: ReactNode;
  footer: ReactNode;
  /** The table, in a `ListState`. */
  children: ReactNode;
}

/** A window that shows a table, with the chosen row's details beside it. */
export function TableWindow({ toolbar, notice, detail, footer, children }: Props) {
  return (
    <WindowLayout className="yorn-table-window is-split" footer={footer}>
      <div className="yorn-table-side">
        <div className="yorn-toolbar">{toolbar}</div>
        {notice}
        {children}
      </div>
      {detail && <aside className="yorn-table-detail">{detail}</aside>}
    </WindowLayout>
  );
}
