import { createContext, type ReactNode } from 'react';
import { createPortal } from 'react-dom';

/** Where dialogs and popovers appear. */
export const PageDocument = createContext<Document>(document);

/** Draws into an element of another window, as pop-outs do. Dialogs that the children open appear there too. */
export const drawInto = (root: HTMLElement, children: ReactNode) =>
  createPortal(<PageDocument.Provider value={root.ownerDocument}>{children}</PageDocument.Provider>, root);
