import { createContext, type ReactNode } from 'react';
import { createPortal } from 'react-dom';

/** Where dialogs and popovers appear. */
export const PageDocument = createContext<Document>(document);

/** Fills another window, as pop-outs do, and with the ground of every window. Dialogs of the children appear there too. */
export const drawInto = (root: HTMLElement, children: ReactNode) =>
  createPortal(
    <PageDocument.Provider value={root.ownerDocument}>
      <div className="yorn-window">{children}</div>
    </PageDocument.Provider>,
    root,
  );
