import { useCallback, useEffect, useRef } from 'react';
import { closeWindow, orvaneSend } from '../bridge';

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

/** For the end of an action: closes the window, unless it has been opened on something else meanwhile. */
export function useCloseWhenDone(): () => Promise<void> {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  return useCallback(async () => {
    if (isShown.current) await closeWindow();
  }, []);
}

/** Makes a small form's window higher where the form, with what `grows` shows, needs more room. */
export function useRoomForForm(grows?: unknown): void {
  useEffect(() => {
    const form = document.querySelector('.yorn-layout-content');
    const missing = form ? form.scrollHeight - form.clientHeight : 0;
    if (missing > 0) orvaneSend('app:resize-current-window', { height: innerHeight + missing });
  }, [grows]);
}
