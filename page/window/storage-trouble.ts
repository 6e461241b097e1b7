// The back end tells the user, once for all windows, when settings are not being saved.
import { isOrvaneAvailable, shell } from '../bridge';
import { DRAFTS, REFUSED, TREE_CACHE_KEY, WRITTEN } from '../lib/settings';
import { isMainWindow } from './windows';

const CHECK_AFTER_MS = 2000;

/** Once in every window. */
export function watchStorage(): void {
  if (!isOrvaneAvailable()) return;
  window.addEventListener(REFUSED, () => void shell().noteStorage('refused'));
  if (!isMainWindow()) return;

  // On a full disk the web view takes every write and loses it without a word, so the disk itself has to be tried.
  let due: number | undefined;
  const checkSoon = (key: string | null) => {
    if (key === TREE_CACHE_KEY || key?.startsWith(DRAFTS)) return;
    due ??= window.setTimeout(() => {
      due = undefined;
      void shell().noteStorage('written');
    }, CHECK_AFTER_MS);
  };
  window.addEventListener(WRITTEN, (event) => checkSoon((event as CustomEvent<string>).detail));
  window.addEventListener('storage', ({ key }) => checkSoon(key));
}
