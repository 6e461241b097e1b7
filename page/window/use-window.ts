import { useEffect } from 'react';
import { closeWindow } from '../bridge';

export function useDocumentTitle(title: string): void {
  useEffect(() => {
    document.title = title;
  }, [title]);
}

/** A modal dialog above the view takes the key first. */
export function useEscapeClosesWindow(close: () => unknown = closeWindow): void {
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => event.key === 'Escape' && !event.defaultPrevented && close();
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, [close]);
}
