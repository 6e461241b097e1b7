import { onTold, tell, topic } from './tell';

const TEXT_FIELD = 'input, textarea';

/** What was typed before the new window had the keyboard, and the question for it. */
const AHEAD = topic<string>('typed-ahead');
const AHEAD_WANTED = topic('typed-ahead-wanted');
/** Longer than a new window takes to get the keyboard, also on a busy machine. */
const LONGEST_AHEAD_MS = 10_000;

let ahead = '';
let aheadUntil = -Infinity;
let isAheadWanted = false;

const isLetter = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key.length === 1 && !ctrlKey && !altKey && !metaKey;

/** For a key that opens a window to type into: the letters that follow it are meant for that one. */
export function typeAhead(): void {
  ahead = '';
  aheadUntil = performance.now() + LONGEST_AHEAD_MS;
  isAheadWanted = false;
}

function passAhead(): void {
  if (!isAheadWanted || document.hasFocus() || !ahead) return;
  tell(AHEAD, ahead);
  ahead = '';
}

/** Before anything else hears of them. Some come when the window has lost the keyboard. The space bar goes on talking. */
export function passLettersAhead(): void {
  const end = () => void (aheadUntil = -Infinity);
  window.addEventListener(
    'keydown',
    (event) => {
      if (performance.now() > aheadUntil || !isLetter(event) || event.key === ' ') return;
      ahead += event.key;
      passAhead();
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
  window.addEventListener('blur', passAhead);
  window.addEventListener('focus', end);
  window.addEventListener('mousedown', end, true);
  onTold(AHEAD_WANTED, () => {
    isAheadWanted = true;
    passAhead();
  });
}

/**
 * Whoever opens a window to type into it begins at once, when it has the keyboard and its fields don't stand yet. The
 * first field that takes the focus gets what was typed until then.
 */
export function keepFirstLetters(): void {
  const ended = new AbortController();
  const listening = { capture: true, signal: ended.signal };
  let letters = '';
  let hasField = false;

  function take(event: KeyboardEvent): void {
    if (event.key === 'Backspace') letters = letters.slice(0, -1);
    else if (isLetter(event)) letters += event.key;
  }

  function handOver(): void {
    if (ended.signal.aborted) return;
    ended.abort();
    if (letters) document.execCommand('insertText', false, letters);
  }

  // Before the key's own letter, when there is a field.
  window.addEventListener('keydown', (event) => (hasField ? handOver() : take(event)), listening);
  window.addEventListener(
    'focusin',
    ({ target }) => {
      if (!(target as Element).matches(TEXT_FIELD)) return;
      hasField = true;
      setTimeout(handOver); // the form may first mark what is there
    },
    listening,
  );
  window.addEventListener('mousedown', () => ended.abort(), listening);

  // They may come after some that were typed here, and belong before them.
  let placed = 0;
  onTold(AHEAD, (before) => {
    const field = document.activeElement;
    const place = placed;
    placed += before.length;
    if (!hasField || !(field instanceof HTMLInputElement))
      return void (letters = letters.slice(0, place) + before + letters.slice(place));
    handOver();
    if (field.selectionStart === field.selectionEnd) field.setSelectionRange(place, place);
    document.execCommand('insertText', false, before);
    field.setSelectionRange(field.value.length, field.value.length);
  });
  tell(AHEAD_WANTED, null);
  window.addEventListener('focus', () => tell(AHEAD_WANTED, null));
}
