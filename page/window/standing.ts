import { useLayoutEffect } from 'react';

let missing = 0;

function showOnceWhole(): void {
  if (missing > 0) return;
  void window.yornShell?.stands();
  requestAnimationFrame(() => performance.mark('window'));
}

/** Mounted together with the window's view and all its code. */
export function Standing() {
  useLayoutEffect(showOnceWhole, []);
  return null;
}

/** For a view that can't begin without something that the program knows: its window shows when that is there. */
export function useShownWhen(isThere: boolean): void {
  useLayoutEffect(() => {
    if (isThere) return;
    missing++;
    return () => {
      missing--;
      showOnceWhole();
    };
  }, [isThere]);
}
