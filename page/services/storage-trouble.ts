// The back end tells the user, once for all windows, when settings are not being saved.
import { orvaneSend } from '../bridge';
import { REFUSED, TREE_CACHE_KEY, WRITTEN } from './settings';
import { isMainWindow } from './windows';

const CHECK_AFTER_MS = 2000;

/** Once in every window. */
export function watchStorage(): void {
  window.addEventListener(REFUSED, () => orvaneSend('app:check-page-storage', { refused: true }));
  if (!isMainWindow()) return;

  // On a full disk the web view takes every write and loses it without a word, so the disk itself has to be tried.
  let due: number | undefined;
  const checkSoon = (key: string | null) => {
    if (key === TREE_CACHE_KEY) return;
    due ??= window.setTimeout(() => {
      due = undefined;
      orvaneSend('app:check-page-storage', { refused: false });
    }, CHECK_AFTER_MS);
  };
  window.addEventListener(WRITTEN, (event) => checkSoon((event as CustomEvent<string>).detail));
  window.addEventListener('storage', ({ key }) => checkSoon(key));
}
