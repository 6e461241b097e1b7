// Who writes looks at the words and not at the focus. When the field goes away by itself, or something takes the focus
// from it, the rest of the sentence must do nothing: no hotkey, no talking, no answer to a notice.
import { isCharacter } from '../lib/keys';
import { documentInUse, isElement } from '../lib/pages';
import { isOpening } from '../window/opening';
import { onTold, tell, topic } from '../window/tell';

/** When nobody has typed for so long, whoever wrote has seen what happened. */
const REST_MS = 1000;

// A slider takes no text, and keeps the focus after the volume was changed.
const TEXT_ENTRY =
  'input:not([type="range"], [type="checkbox"], [type="radio"], [type="button"], [type="color"]), textarea, select, [contenteditable]:not([contenteditable="false"])';

/** These lead out of a field, as does Enter where there is only one line. */
const LEAVING = /^(Alt|AltGraph|Control|Meta|Escape|Tab)$/;

const isEntry = (target?: EventTarget | null) =>
  isElement(target) && target.closest(TEXT_ENTRY)?.matches(':disabled') === false;

/** The emoji picker keeps its search field in a shadow tree. */
function focused(): Element | null {
  const { activeElement } = documentInUse();
  return activeElement?.shadowRoot?.activeElement ?? activeElement;
}

export const isInTextField = (target?: EventTarget | null) => isEntry(target) || isEntry(focused());

/** Where the last key was typed, unless its user has left that field. */
let field: Element | null = null;
let isCutOff = false;
/** What happens to the field on a key itself is its user's doing. */
let isKeyActing = false;
/** The last key, or the loss of the field. */
let lastStir = -Infinity;
let lastClick = -Infinity;
/** A closed field has missed letters of a password. The rest must not follow: its dots would hide what is missing. */
let isHalfPassword = false;

/** What has come onto the page since the last key may take the focus unasked. */
let arrived = new WeakSet<Node>();

function hasArrived(node: Node | null): boolean {
  return node !== null && (arrived.has(node) || hasArrived(node.parentNode));
}

/** A screen reader moves the focus without any key that the page would hear. */
const wasMovedByUser = (entry: Element) =>
  entry.isConnected && isEntry(entry) && focused() !== documentInUse().body && !hasArrived(focused());

const holdsFocus = (entry: Element) => entry === focused() && isEntry(entry);
const leaves = ({ key, target }: KeyboardEvent) =>
  LEAVING.test(key) || (key === 'Enter' && isElement(target) && target.matches('input'));

const hasRested = () => Date.now() - lastStir > REST_MS;

/** Also true when the field has just been taken away. */
export const isWriting = () => isInTextField() || (isCutOff && !hasRested());

function noteLoss(): void {
  if (!field || isCutOff || holdsFocus(field)) return;
  if (isKeyActing || wasMovedByUser(field)) return void (field = null);
  isCutOff = true;
  lastStir = Date.now();
}

/** Its form is closed until an answer. What is no letter, such as Escape, is for the window meanwhile. */
const isClosed = (target?: EventTarget | null): target is Element =>
  isElement(target) && target.isConnected && target.matches(`fieldset:disabled :is(${TEXT_ENTRY})`);

/** Asked once for each key that goes down, before anything else acts on it. */
export function belongsToLostText(event: KeyboardEvent): boolean {
  noteLoss();
  const givesUp = /^(Escape|Tab)$/.test(event.key); // a modifier only belongs to the next letter
  if (isCutOff && isClosed(field)) {
    if (event.key === ' ' && hasRested()) return false; // it may be for talking
    lastStir = Date.now();
    if (!givesUp) {
      if (isCharacter(event)) isHalfPassword = field.matches('[type="password"]');
      return isCharacter(event);
    }
    isCutOff = isHalfPassword = false;
  }
  const isBack = field !== null && holdsFocus(field);
  if (hasRested() || (isBack && (givesUp || !isHalfPassword))) isCutOff = isHalfPassword = false;
  lastStir = Date.now();
  if (isCutOff) return true;
  field = isEntry(focused()) && !leaves(event) ? focused() : null;
  arrived = new WeakSet();
  isKeyActing = true;
  setTimeout(() => (isKeyActing = false));
  return false;
}

function endWriting(): void {
  lastClick = Date.now();
  field = null;
  isCutOff = isHalfPassword = false;
}

/** A click into a closed field, or on the "Apply" that has closed it, ends no writing. Enter and "OK" do. */
function noteClosed({ target }: Event): void {
  if (!isClosed(target) || lastClick < lastStir) return;
  field = target;
  isCutOff = true;
}

function onClick(event: Event): void {
  endWriting();
  noteClosed(event);
}

/** Someone who wrote in another window has lost that; with the time of the last key. */
const WINDOW_LOST = topic<number>('writing-lost-window');

function onWindowLost(): void {
  // Who has opened the next one means it.
  if (field && !isCutOff && !hasRested() && !isOpening()) tell(WINDOW_LOST, lastStir);
  field = null;
}

/** The keys go on here when the other window closes, or when this one comes to the front by itself. */
function onOtherLost(at: number): void {
  if (lastClick >= at) return;
  lastStir = Math.max(lastStir, at);
  isCutOff = true;
}

export function followWriting(page: Window): () => void {
  const noteArrivals = (changes: MutationRecord[]) => {
    if (field) for (const { addedNodes } of changes) addedNodes.forEach((node) => arrived.add(node));
  };
  const onFocus = () => {
    noteArrivals(watcher.takeRecords());
    noteLoss();
  };
  // No event tells that the element with the focus was removed or disabled.
  const watcher = new MutationObserver((changes) => {
    noteArrivals(changes);
    noteLoss();
  });
  watcher.observe(page.document, { subtree: true, childList: true, attributeFilter: ['disabled'] });
  const ending = new AbortController();
  const { signal } = ending;
  // A closed field hears no "mousedown".
  page.addEventListener('pointerdown', onClick, { capture: true, signal });
  page.addEventListener('focusin', onFocus, { capture: true, signal });
  page.addEventListener('focusout', noteClosed, { capture: true, signal });
  // Not on their way down: there the fields' own would come by.
  page.addEventListener('blur', onWindowLost, { signal });
  page.addEventListener('pagehide', onWindowLost, { signal });
  const stopHearing = onTold(WINDOW_LOST, onOtherLost);
  return () => {
    ending.abort();
    watcher.disconnect();
    stopHearing();
    endWriting();
  };
}
