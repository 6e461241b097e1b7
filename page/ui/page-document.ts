import { createContext } from 'react';

/**
 * Where dialogs and popovers appear. A view that is drawn into another window, as pop-outs are, hands that window's
 * document on.
 */
export const PageDocument = createContext<Document>(document);
