// Undo and redo for each text field. The web view has no keys for them, and its own history is one for all fields of the
// page: once a script has written into a field, it puts texts together that nobody has written.
import { captureKeyBinding } from './keys';

type Field = HTMLInputElement | HTMLTextAreaElement;

/** A field of numbers tells no selection. */
interface Moment {
  text: string;
  start: number | null;
  end: number | null;
}

interface Edits {
  undo: Moment[];
  redo: Moment[];
  /** What the last edit has left. If the field holds something else, a script wrote it, and the edits mean nothing. */
  left: Moment;
  kind: string;
}

const KEYS: Record<string, 'undo' | 'redo'> = { 'ctrl+z': 'undo', 'ctrl+shift+z': 'redo', 'ctrl+y': 'redo' };
const MOST_STEPS = 200;
const MOST_LETTERS = 2_000_000;
/** One after the other, these are one step. */
const RUNS = /^(insertText|deleteContent(Backward|Forward))$/;

const editsOf = new WeakMap<Field, Edits>();
let before: Moment | null = null;

const momentOf = ({ value, selectionStart, selectionEnd }: Field): Moment => ({
  text: value,
  start: selectionStart,
  end: selectionEnd,
});

const fieldOf = (event: Event): Field | null => {
  const [target] = event.composedPath();
  return target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement ? target : null;
};

function currentEdits(field: Field, text: string): Edits {
  const known = editsOf.get(field);
  if (known?.left.text === text) return known;
  const fresh = { undo: [], redo: [], left: momentOf(field), kind: '' };
  editsOf.set(field, fresh);
  return fresh;
}

const beginsWord = ({ text, start }: Moment, typed: string | null) =>
  /\s$/.test(text.slice(0, start ?? 0)) && /^\S/.test(typed ?? '');

function noteEdit(event: Event): void {
  const field = fieldOf(event);
  if (!field || !(event instanceof InputEvent) || event.inputType.startsWith('history')) return;
  const old = before ?? momentOf(field);
  before = null;
  if (field.value === old.text) return;
  const edits = currentEdits(field, old.text);
  const kind = event.isComposing ? 'composing' : event.inputType;
  const goesOn =
    kind === edits.kind &&
    (event.isComposing ||
      (RUNS.test(kind) && old.start === old.end && old.start === edits.left.start && !beginsWord(old, event.data)));
  // What a dead key shows for a moment is no step.
  if (!goesOn && edits.undo.at(-1)?.text !== old.text) edits.undo.push(old);
  const most = Math.min(MOST_STEPS, Math.ceil(MOST_LETTERS / (old.text.length + 1)));
  edits.undo.splice(0, edits.undo.length - most);
  Object.assign(edits, { redo: [], left: momentOf(field), kind });
}

function endComposition(event: Event): void {
  const edits = editsOf.get(fieldOf(event)!);
  if (edits) edits.kind = '';
}

const tellInput = (field: Field, type: string, inputType: string) =>
  field.dispatchEvent(new InputEvent(type, { bubbles: true, composed: true, inputType }));

/** React takes no notice of what is set on the field itself. */
const setText = (field: Field, text: string) =>
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, text);

/** Whether there is something to undo or redo. */
export function hasEdits(field: Field, way: 'undo' | 'redo'): boolean {
  return !field.readOnly && !field.disabled && currentEdits(field, field.value)[way].length > 0;
}

export function stepBack(field: Field, way: 'undo' | 'redo'): void {
  if (!hasEdits(field, way)) return;
  const edits = currentEdits(field, field.value);
  const { text, start, end } = edits[way].pop()!;
  edits[way === 'undo' ? 'redo' : 'undo'].push(momentOf(field));
  setText(field, text);
  if (start !== null) field.setSelectionRange(start, end);
  tellInput(field, 'input', way === 'undo' ? 'historyUndo' : 'historyRedo');
  Object.assign(edits, { left: momentOf(field), kind: '' });
}

/** As if the user had typed it. */
export function typeInto(field: HTMLTextAreaElement, text: string): void {
  tellInput(field, 'beforeinput', 'insertReplacementText');
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end');
  tellInput(field, 'input', 'insertReplacementText');
}

/** The same for all of its text. */
export function rewrite(field: HTMLTextAreaElement, text: string): void {
  tellInput(field, 'beforeinput', 'insertReplacementText');
  setText(field, text);
  tellInput(field, 'input', 'insertReplacementText');
}

/** For a field that is about something else from now on. */
export const forgetEdits = (field: Field) => editsOf.delete(field);

export function installUndo(): void {
  window.addEventListener('beforeinput', (event) => {
    const field = fieldOf(event);
    before = field && momentOf(field);
  });
  // After React, which may have put another text into the field.
  window.addEventListener('input', noteEdit);
  window.addEventListener('compositionend', endComposition);
  window.addEventListener('keydown', (event) => {
    const [field, way] = [fieldOf(event), KEYS[captureKeyBinding(event)]];
    if (!field || !way || event.defaultPrevented || event.isComposing) return;
    event.preventDefault();
    stepBack(field, way);
  });
}
