// The lists that fields drop down, drawn by the page: the web view's own look as the desktop does, and miss their field
// where there is no room below it. The field stays the web view's, and the list lies beside it in the document: it ends
// with its field, and belongs to the same dialog.
import './drop-downs.css';
import { besideField } from './placement';

/** Letters that follow each other so quickly belong to one word. */
const WORD_MS = 1000;

const isField = (target: EventTarget | null): target is HTMLSelectElement =>
  target instanceof HTMLSelectElement && !target.multiple && target.size < 2 && !target.matches(':disabled');

const opensList = ({ key, altKey }: KeyboardEvent) =>
  [' ', 'Enter', 'F4'].includes(key) || (altKey && /^Arrow(Up|Down)$/.test(key));

// Not by `labels`: the web view aborts now and then when it frees such a list.
const nameOf = ({ ariaLabel, id }: HTMLSelectElement) =>
  ariaLabel ?? document.querySelector(`label[for="${id}"]`)?.textContent ?? '';

/** Where the word leads: one letter again and again goes through all that begin with it. */
export function entryFor(word: string, labels: readonly string[], current: number): number {
  const isOneLetter = [...word].every((letter) => letter === word[0]);
  const wanted = (isOneLetter ? word[0] : word).toLocaleLowerCase();
  const order = labels.map((_, step) => (current + step + Number(isOneLetter)) % labels.length);
  return order.find((at) => labels[at].trim().toLocaleLowerCase().startsWith(wanted)) ?? current;
}

function rowFor(option: HTMLOptionElement): HTMLElement {
  const row = document.createElement('div');
  row.setAttribute('role', 'option');
  row.setAttribute('aria-selected', String(option.selected));
  row.setAttribute('aria-disabled', String(option.disabled));
  return Object.assign(row, { textContent: option.label, tabIndex: -1, dir: 'auto' });
}

interface DropDown {
  field: HTMLSelectElement;
  list: HTMLElement;
  close(): void;
  press(event: KeyboardEvent): void;
}

function open(field: HTMLSelectElement): DropDown {
  const options = [...field.options];
  const rows = options.map(rowFor);
  const stops = rows.filter((_, at) => !options[at].disabled);
  const list = Object.assign(document.createElement('div'), { className: 'yorn-drop-down', tabIndex: -1 });
  list.setAttribute('popover', 'manual');
  list.setAttribute('role', 'listbox');
  list.setAttribute('aria-label', nameOf(field));
  list.append(...rows);

  let word = '';
  let typedAt = -Infinity;
  let hasClosed = false;
  const current = () => stops.indexOf(document.activeElement as HTMLElement);

  function goTo(at: number): void {
    const row = stops[Math.max(0, Math.min(at, stops.length - 1))] ?? list;
    row.focus({ preventScroll: true });
    row.scrollIntoView?.({ block: 'nearest' });
  }

  function close(): void {
    if (hasClosed) return;
    hasClosed = true;
    changes.disconnect();
    // First, for screen readers lose a focus whose row has gone.
    if (list.contains(document.activeElement)) field.focus({ preventScroll: true });
    list.remove();
  }

  function choose(row?: Element): void {
    const option = stops.includes(row as HTMLElement) ? options[rows.indexOf(row as HTMLElement)] : undefined;
    if (!option) return;
    close();
    if (option.selected) return;
    option.selected = true;
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
  }

  function press(event: KeyboardEvent): void {
    const { key, timeStamp } = event;
    const isWord = timeStamp - typedAt < WORD_MS;
    if (key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey && (key !== ' ' || isWord)) {
      word = isWord ? word + key : key;
      typedAt = timeStamp;
      const labels = stops.map((row) => row.textContent!);
      goTo(entryFor(word, labels, current()));
    } else if (key === 'Enter' || key === ' ') {
      if (!event.repeat) choose(stops[current()]);
    } else if (key === 'Escape' || key === 'Tab') close();
    else if (key === 'ArrowDown') goTo(current() + 1);
    else if (key === 'ArrowUp') goTo(current() - 1);
    else if (key === 'PageDown') goTo(current() + 10);
    else if (key === 'PageUp') goTo(current() - 10);
    else if (key === 'Home') goTo(0);
    else if (key === 'End') goTo(Infinity);
    else return; // such as a hotkey
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  // What the field stands in, such as a table's row, hears nothing of what happens in the list.
  for (const type of ['mousedown', 'mouseup', 'click', 'dblclick', 'contextmenu', 'focusin'])
    list.addEventListener(type, (event) => event.stopPropagation());
  list.addEventListener('click', ({ target }) => choose(target as Element));
  list.addEventListener('focusout', ({ relatedTarget }) => list.contains(relatedTarget as Node | null) || close());
  const changes = new MutationObserver(close);

  field.after(list);
  changes.observe(field.parentNode!, { childList: true });
  changes.observe(field, { childList: true, characterData: true, subtree: true, attributeFilter: ['disabled'] });
  list.showPopover?.();
  const beside = field.getBoundingClientRect();
  list.style.minWidth = `${beside.width}px`;
  const { left, top, height } = besideField(beside, list.getBoundingClientRect());
  Object.assign(list.style, { left: `${left}px`, top: `${top}px`, maxHeight: `${height}px` });
  goTo(stops.indexOf(rows[field.selectedIndex]));
  return { field, list, close, press };
}

export function drawDropDowns(): void {
  let shown: DropDown | undefined;
  const isInside = ({ target }: Event) => shown?.list.contains(target as Node) === true;

  window.addEventListener(
    'mousedown',
    (event) => {
      if (isInside(event)) return;
      const wasOpen = shown?.list.isConnected && shown.field === event.target;
      if (wasOpen && event.detail > 1) return event.preventDefault(); // a double click opens it, too
      shown?.close();
      if (event.button !== 0 || !isField(event.target)) return;
      event.preventDefault();
      // The web view would scroll to one that is only half in sight.
      event.target.focus({ preventScroll: true });
      if (!wasOpen) shown = open(event.target);
    },
    true,
  );
  window.addEventListener(
    'keydown',
    (event) => {
      if (isInside(event)) return shown!.press(event);
      if (!isField(event.target) || !opensList(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (!event.repeat) shown = open(event.target);
    },
    true,
  );
  window.addEventListener('resize', () => shown?.close());
  // The field would move away from its list.
  window.addEventListener('wheel', (event) => isInside(event) || shown?.close(), { capture: true, passive: true });
}
