import { OPENS } from '../bridge';
import { ignore } from './ignore';

const LONGEST_MS = 1000;

const isLetter = ({ key, code, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key.length === 1 && code !== 'Space' && !ctrlKey && !altKey && !metaKey;

/** For the main window. Whoever opens another one types on at once. Until it has the keyboard, the letters would be hotkeys here. */
export function dropLettersWhileOpening(): void {
  let openedAt = -Infinity;
  const onKey = (event: KeyboardEvent) => {
    if (isLetter(event) && performance.now() - openedAt < LONGEST_MS) ignore(event, 'it was meant for a new window');
  };
  window.addEventListener(OPENS, () => (openedAt = performance.now()));
  window.addEventListener('focus', () => (openedAt = -Infinity)); // so the new one has had the keyboard
  window.addEventListener('keydown', onKey, true);
}
