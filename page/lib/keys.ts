// Bindings are texts like "ctrl+shift+d", "space", "alt+mouse4" or "ctrlleft"; the empty text is no binding.

export interface Modifiers {
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}
type KeyPress = Modifiers & { key: string; code: string };
type MousePress = Modifiers & { button: number };

export const MODIFIERS = ['ctrl', 'alt', 'shift'];
const ALIASES = new Map(
  Object.entries({
    spacebar: 'space',
    controlleft: 'ctrlleft',
    controlright: 'ctrlright',
    control: 'ctrl',
    os: 'meta',
  }),
);
const BY_CODE = new Map(Object.entries({ Space: 'space', NumpadSubtract: '-', NumpadMultiply: '*' }));
const MOUSE_BUTTONS: Record<number, string | undefined> = { 1: 'mouse3', 3: 'mouse4', 4: 'mouse5' };

/** "ctrl" for "ctrlleft" and "ctrlright"; nothing for a name without a side. */
export const modifierOfSide = (name: string) => /^(ctrl|alt|shift)(?:left|right)$/.exec(name)?.[1];
export const isModifierName = (name: string) => MODIFIERS.includes(modifierOfSide(name) ?? name) || name === 'meta';

function normalizeKeyName(key: string): string {
  if (key === ' ') return 'space';
  // "+" joins the parts of a binding, so it can't be one.
  if (key === '+') return 'plus';
  const name = key.trim().toLowerCase();
  return ALIASES.get(name) ?? name.replace(/^(?:key|digit)(.)$/, '$1');
}

export const partsOf = (binding: string) => binding.split('+').map(normalizeKeyName).filter(Boolean);
export const lastPartOf = (binding: string) => partsOf(binding).at(-1);
export const normalizeBinding = (binding: string) => partsOf(binding).join('+');

export function heldModifiers(event: Modifiers): string[] {
  const held = [event.ctrlKey || event.metaKey, event.altKey, event.shiftKey];
  return MODIFIERS.filter((_, at) => held[at]);
}

/** Whether the key types a Latin letter, or another sign that every layout has. */
const typesLatin = ({ key }: KeyPress) => /^[\p{ASCII}\p{Script=Latin}]$/u.test(key);

/** Where people write two scripts, a key keeps its Latin letter while they change between them. */
export function mainKeyOf(event: KeyPress): string {
  const { key, code } = event;
  const isLetter = /^Key.$/.test(code) && /^\p{Letter}$/u.test(key);
  return BY_CODE.get(code) ?? normalizeKeyName(isLetter && !typesLatin(event) ? code : key);
}

export function captureKeyBinding(event: KeyPress): string {
  if (event.key === 'Dead' || event.key === 'Unidentified') return '';
  const held = heldModifiers(event);
  const side = normalizeKeyName(event.code);
  if (modifierOfSide(side) && held.every((modifier) => modifier === modifierOfSide(side))) return side;
  const main = mainKeyOf(event);
  return (main && !isModifierName(main) ? [...held, main] : held).join('+');
}

export const mouseButtonName = (button: number) => MOUSE_BUTTONS[button];

export function captureMouseBinding(event: MousePress): string {
  const name = mouseButtonName(event.button);
  return name ? [...heldModifiers(event), name].join('+') : '';
}

export const isMouseBinding = (binding: string) => /^mouse[345]$/.test(lastPartOf(binding) ?? '');

const EDITING =
  /^(?:arrow(?:left|right|up|down)|backspace|dead|delete|end|enter|home|insert|pagedown|pageup|plus|space|tab)$/;

/** Whether somebody who writes needs that key: for a letter, to move about in the text or to copy and paste. */
export function writesText(binding: string): boolean {
  const parts = partsOf(binding);
  const main = parts.pop() ?? '';
  if (main.length !== 1) return EDITING.test(main);
  return !parts.some((part) => part !== 'shift') || /^ctrl\+[acvxyz]$/.test(normalizeBinding(binding));
}

export function matchesMouse(binding: string, event: MousePress): boolean {
  return isMouseBinding(binding) && normalizeBinding(binding) === captureMouseBinding(event);
}

/** All names by which a binding can mean this key. A French "q" lies where others have "a", and means only itself. */
export function namesOfKey(event: KeyPress): string[] {
  const names = [mainKeyOf(event), normalizeKeyName(event.key)];
  return /^Key.$/.test(event.code) && typesLatin(event) ? names : [...names, normalizeKeyName(event.code)];
}

export function matchesLastPart(binding: string, event: KeyPress): boolean {
  const last = lastPartOf(binding);
  return last !== undefined && namesOfKey(event).includes(last);
}

export function matchesKey(binding: string, event: KeyPress): boolean {
  const parts = partsOf(binding);
  if (parts.length === 1 && modifierOfSide(parts[0])) return parts[0] === normalizeKeyName(event.code);
  const held = heldModifiers(event);
  return MODIFIERS.every((name) => held.includes(name) === parts.includes(name)) && matchesLastPart(binding, event);
}

export const isCharacter = (event: Partial<KeyboardEvent>) =>
  event.key?.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey;
