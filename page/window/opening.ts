import { OPENS } from '../bridge';
import { ignore } from './ignore';

const LONGEST_MS = 1000;

const isLetter = ({ key, code, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key.length === 1 && code !== 'Space' && !ctrlKey && !altKey && !metaKey;

let openedAt = -Infinity;
window.addEventListener(OPENS, () => (openedAt = performance.now()));
// So the new one has had the keyboard, or this one is meant again.
for (const sign of ['focus', 'mousedown']) window.addEventListener(sign, () => (openedAt = -Infinity), true);

/** Whether the user has just opened another window from here, which is to get the keyboard. */
export const isOpening = () => performance.now() - openedAt < LONGEST_MS;

/** For the main window. Whoever opens another one types on at once: till it has the keyboard, that would be hotkeys here. */
export function dropLettersWhileOpening(): void {
  const onKey = (event: KeyboardEvent) => {
    if (isLetter(event) && isOpening()) ignore(event, 'it was meant for a new window');
  };
  window.addEventListener('keydown', onKey, true);
}
