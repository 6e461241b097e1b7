import { useCallback, useEffect, useRef } from 'react';
import { create } from 'zustand';
import { cancelWindow, holdWindowOpen, orvaneSend } from '../bridge';

/** What the view calls its window; "" until it does. */
export const useOwnTitle = create(() => '');
/** With the server on which it acts, as its frame says. */
export const useWholeTitle = create(() => '');

export function useDocumentTitle(title: string): void {
  useEffect(() => {
    document.title = title;
    useOwnTitle.setState(title, true);
  }, [title]);
}

/** A modal dialog above the view takes the key first. */
export function useEscapeClosesWindow(close: () => unknown = cancelWindow): void {
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => event.key === 'Escape' && !event.defaultPrevented && close();
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, [close]);
}

/** What every window has: its title, and Escape to close it. */
export function useWindow(title: string, close?: () => unknown): void {
  useDocumentTitle(title);
  useEscapeClosesWindow(close);
}

/** For what other windows may have changed meanwhile. */
export function useOnFocus(act: () => unknown): void {
  const newest = useRef(act);
  newest.current = act;
  useEffect(() => {
    const run = () => void newest.current();
    window.addEventListener('focus', run);
    return () => window.removeEventListener('focus', run);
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

/**
 * For windows whose fields save by themselves when they are left. Closing such a window leaves its field, and waits for
 * what is handed to the answer; what the server refuses keeps the window open, with the reason in it.
 */
export function useSavedOnClose(): <Work extends Promise<unknown>>(work: Work) => Work {
  const underWay = useRef(new Set<Promise<unknown>>());
  useEffect(
    () =>
      holdWindowOpen(async () => {
        (document.activeElement as HTMLElement | null)?.blur();
        const outcomes = await Promise.allSettled(underWay.current);
        return outcomes.every(({ status }) => status === 'fulfilled');
      }),
    [],
  );
  return useCallback((work) => {
    const done = () => underWay.current.delete(work);
    underWay.current.add(work);
    work.then(done, done);
    return work;
  }, []);
}
