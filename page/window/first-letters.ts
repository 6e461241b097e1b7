const TEXT_FIELD = 'input, textarea';

/**
 * Whoever opens a window to type into it begins at once, when it has the keyboard and its fields don't stand yet. The
 * first field that takes the focus gets what was typed until then.
 */
export function keepFirstLetters(): void {
  const ended = new AbortController();
  const listening = { capture: true, signal: ended.signal };
  let letters = '';
  let hasField = false;

  function take({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): void {
    if (key === 'Backspace') letters = letters.slice(0, -1);
    else if (key.length === 1 && !ctrlKey && !altKey && !metaKey) letters += key;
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
}
