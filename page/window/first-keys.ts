// Whoever opens a window to type into it begins at once. What they press before its fields stand is done there in its
// order, or not at all: half of it would write a password into the address.
import { reportError } from './renderer-errors';
import { onTold, tell, topic } from './tell';

const TEXT_FIELD = 'input, textarea';
const STOP = `:is(${TEXT_FIELD}, select, button):not(:disabled, [tabindex="-1"])`;

/** What was pressed before the new window had the keyboard, and the question for it. */
const AHEAD = topic<string[]>('typed-ahead');
const AHEAD_WANTED = topic('typed-ahead-wanted');
/** The program answers about when the new window gets the keyboard. */
const PATIENCE_MS = 1500;

let ahead: KeyboardEvent[] = [];
let isOpening = false;
let isTyping = false;
let isAheadWanted = false;

const endAhead = () => void (isOpening = false);

/** A letter, or the name of a key that leads on in a form; nothing for any other. */
function pressed({ key, ctrlKey, altKey, metaKey, shiftKey }: KeyboardEvent): string | undefined {
  if (altKey || metaKey) return undefined;
  if (ctrlKey) return key.toLowerCase() === 'a' ? 'All' : undefined;
  if (key === 'Tab' && shiftKey) return 'Back';
  return key.length === 1 || ['Tab', 'Enter', 'Backspace'].includes(key) ? key : undefined;
}

/** For a key that opens a window: those that follow it are meant for that one. */
export async function typeAhead<T>(opening: Promise<T>): Promise<T> {
  ahead = [];
  isOpening = true;
  isTyping = false;
  isAheadWanted = false;
  const mine = ahead;
  try {
    return await opening;
  } finally {
    setTimeout(() => mine === ahead && isOpening && document.hasFocus() && takeBack(), PATIENCE_MS);
  }
}

/** Not every desktop gives the keyboard to a new window. */
function takeBack(): void {
  isOpening = false;
  if (ahead.length > 0) void reportError('ignored', `${ahead.length} keys come late: no window has taken them`);
  for (const event of ahead.splice(0)) {
    const target = document.activeElement ?? document.body;
    if (target.matches(TEXT_FIELD) && pressed(event)?.length === 1) press(event.key);
    else target.dispatchEvent(new KeyboardEvent('keydown', event));
  }
}

function passAhead(): void {
  if (!isAheadWanted || document.hasFocus() || ahead.length === 0) return;
  tell(
    AHEAD,
    ahead.splice(0).map((event) => pressed(event)!),
  );
}

/** Before anything else hears of them. Some come when the window has lost the keyboard. A space alone goes on talking. */
export function passKeysAhead(): void {
  window.addEventListener(
    'keydown',
    (event) => {
      const key = pressed(event);
      if (!isOpening || !key || (key === ' ' && !isTyping)) return;
      isTyping = true;
      ahead.push(event);
      passAhead();
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
  window.addEventListener('blur', passAhead);
  window.addEventListener('focus', endAhead);
  window.addEventListener('mousedown', endAhead, true);
  onTold(AHEAD_WANTED, () => {
    isAheadWanted = true;
    passAhead();
  });
}

/** As the web view would have done it. */
function press(key: string): void {
  const field = document.activeElement as HTMLInputElement | null;
  if (key === 'Backspace') document.execCommand('delete');
  else if (key === 'All') field?.select?.();
  else if (key === 'Enter') field?.form?.requestSubmit();
  else if (key.length === 1) document.execCommand('insertText', false, key);
  else {
    const stops = [...document.querySelectorAll<HTMLInputElement>(STOP)];
    const next = stops[stops.indexOf(field!) + (key === 'Tab' ? 1 : -1)];
    next?.focus();
    if (next?.matches(TEXT_FIELD)) next.select();
  }
}

/** Windows that begin with a field to type into, and have the focus there as soon as they stand. */
export const hasFirstField = (hash: string) =>
  /^#(connect|profile-create|channel-edit.*mode=create|permission-group-(create|rename)|dialog\/(bot-add-song|admin-tool.*mode=\w+Form))/.test(
    hash,
  );

/** The first field that takes the focus gets what was pressed until then. */
export function keepFirstKeys(): void {
  const ended = new AbortController();
  const listening = { capture: true, signal: ended.signal };
  let keys: string[] = [];
  let hasField = false;

  function handOver(): void {
    if (ended.signal.aborted) return;
    ended.abort();
    keys.forEach(press);
  }

  window.addEventListener(
    'keydown',
    (event) => {
      // Before the key's own letter, when there is a field.
      if (hasField) return handOver();
      const key = pressed(event);
      if (!key) return;
      keys.push(key);
      event.preventDefault();
    },
    listening,
  );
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
    if (!hasField || !(field instanceof HTMLInputElement)) return void keys.splice(place, 0, ...before);
    handOver();
    // Too late for what leads on: only letters can still come into their place.
    if ([...keys, ...before].some((key) => key.length > 1)) return;
    if (field.selectionStart === field.selectionEnd) field.setSelectionRange(place, place);
    document.execCommand('insertText', false, before.join(''));
    field.setSelectionRange(field.value.length, field.value.length);
  });
  tell(AHEAD_WANTED, null);
  window.addEventListener('focus', () => tell(AHEAD_WANTED, null));
}
