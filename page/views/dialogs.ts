import type { ComponentType } from 'react';

export interface Dialog {
  View: ComponentType;
  /** Runs again whenever the window is pointed at another query. */
  open?: (query: URLSearchParams) => void;
}

/** The dialogs that have a window of their own, by name. */
export const DIALOGS = new Map<string, Dialog>([]);
