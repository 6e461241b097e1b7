// Which binding runs which action, and which keys are held right now.
import {
  heldModifiers,
  isModifierName,
  type Modifiers,
  MODIFIERS,
  modifierOfSide,
  namesOfKey,
  normalizeBinding,
  partsOf,
} from '../../lib/keys';
import { asRecord, cachedJson, followSetting, readFlag, writeJson } from '../../lib/settings';

export const DEFAULT_BINDINGS = {
  disconnect: 'ctrl+d',
  disconnectAll: 'ctrl+shift+d',
  toggleMute: 'm',
  muteOn: '',
  muteOff: '',
  toggleDeafen: 'k',
  toggleAway: 'a',
  toggleRecording: '',
  toggleChannelCommander: '',
  ptt: 'space',
  treeMultiSelect: 'alt',
};

export type HotkeyAction = keyof typeof DEFAULT_BINDINGS;
export type Bindings = Partial<Record<HotkeyAction, string>>;

const HOTKEY_ACTIONS = Object.keys(DEFAULT_BINDINGS) as HotkeyAction[];
/** Those that run once when pressed; the other two last while their key is held. */
export const PRESS_ACTIONS = HOTKEY_ACTIONS.filter((action) => action !== 'ptt' && action !== 'treeMultiSelect');
const HOTKEYS_KEY = 'orvane.hotkeys';
const GLOBAL_HOTKEYS_KEY = 'orvane.settings.hotkeys.global';

/** Only what the user changed; the same object while nothing changes. */
export const readBindings = cachedJson(HOTKEYS_KEY, (stored): Bindings =>
  Object.fromEntries(Object.entries(asRecord(stored)).filter(([, binding]) => typeof binding === 'string')),
);

export const writeBindings = (bindings: Bindings) => writeJson(HOTKEYS_KEY, bindings, 'orvane-hotkeys-changed');
export const followBindings = (changed: () => void) => followSetting([HOTKEYS_KEY, GLOBAL_HOTKEYS_KEY], changed);

/** A stored empty binding is off; a missing one is the default. */
export const bindingOf = (action: HotkeyAction) => normalizeBinding(readBindings()[action] ?? DEFAULT_BINDINGS[action]);

/** What a key does that is wanted for something else, too. */
export const actionWith = (binding: string, wantedFor?: HotkeyAction) =>
  HOTKEY_ACTIONS.find((action) => binding && action !== wantedFor && bindingOf(action) === binding);

export function globalHotkeyList(): { id: HotkeyAction; binding: string }[] {
  if (!readFlag(GLOBAL_HOTKEYS_KEY, true)) return [];
  return PRESS_ACTIONS.map((id) => ({ id, binding: bindingOf(id) })).filter(
    ({ binding }) => binding && binding !== 'dead',
  );
}

function treeMultiSelectBinding(): string {
  const binding = bindingOf('treeMultiSelect');
  return binding === 'dead' ? DEFAULT_BINDINGS.treeMultiSelect : binding;
}

/** The window hears of no key that is let go while it is in the background. */
export function onKeyboardLost(lost: () => void, page: Window = window): () => void {
  const onVisibility = () => page.document.hidden && lost();
  page.addEventListener('blur', lost);
  page.document.addEventListener('visibilitychange', onVisibility);
  return () => {
    page.removeEventListener('blur', lost);
    page.document.removeEventListener('visibilitychange', onVisibility);
  };
}

// By the key's place, since what it types can change while it is down.
const pressed = new Map<string, string[]>();
let tracking = false;

export function trackPressedKeys(): void {
  if (tracking) return;
  tracking = true;
  window.addEventListener('keydown', (event) => pressed.set(event.code, namesOfKey(event)), true);
  window.addEventListener('keyup', (event) => pressed.delete(event.code), true);
  onKeyboardLost(() => pressed.clear());
}

export function isMultiSelectHeld(event?: Modifiers): boolean {
  trackPressedKeys();
  const parts = partsOf(treeMultiSelectBinding()).map((part) => (part === 'meta' ? 'ctrl' : part));
  const down = [...pressed.values()].flat();
  const modifiers = [...(event ? heldModifiers(event) : []), ...down.map(modifierOfSide)];

  const isHeld = (part: string) => {
    const modifier = modifierOfSide(part);
    if (!modifier) return (MODIFIERS.includes(part) ? modifiers : down).includes(part);
    // Pressed before the window had the keyboard, a modifier is known only without its side.
    return (
      down.includes(part) || (modifiers.includes(modifier) && !down.some((name) => modifierOfSide(name) === modifier))
    );
  };
  const named = parts.map((part) => modifierOfSide(part) ?? part);
  const hasExtra = parts.every(isModifierName) && modifiers.some((modifier) => modifier && !named.includes(modifier));
  return parts.length > 0 && parts.every(isHeld) && !hasExtra;
}
