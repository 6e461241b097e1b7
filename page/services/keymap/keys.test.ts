import { fireEvent } from '@testing-library/react';
import { expect, test } from 'vitest';
import { captureKeyBinding, matchesKey } from '../../lib/keys';
import { globalHotkeyList, isMultiSelectHeld, trackPressedKeys, writeBindings } from './hotkeys';
import { displayBinding } from './shown';

const press = (key: string, code: string, held = '') => ({
  key,
  code,
  ctrlKey: held.includes('ctrl'),
  metaKey: held.includes('meta'),
  altKey: held.includes('alt'),
  shiftKey: held.includes('shift'),
});

test.each([
  [press('Control', 'ControlLeft', 'ctrl'), 'ctrlleft', 'Strg Links'],
  [press('D', 'KeyD', 'ctrl shift'), 'ctrl+shift+d', 'Strg+Umschalt+D'],
  [press('k', 'KeyK', 'meta'), 'ctrl+k', 'Strg+K'],
  [press('-', 'NumpadSubtract'), '-', '−'],
  [press('+', 'NumpadAdd'), 'plus', '+'],
  [press(' ', 'Space'), 'space', 'Leertaste'],
  [press('ь', 'KeyM'), 'm', 'M'],
  [press('q', 'KeyA'), 'q', 'Q'],
  [press('Dead', 'Backquote'), '', 'Nicht belegt'],
])('a press is recorded, shown and recognised: %j', (event, binding, shown) => {
  expect(captureKeyBinding(event)).toBe(binding);
  expect(displayBinding(binding)).toBe(shown);
  expect(matchesKey(binding, event)).toBe(binding !== '');
});

test.each([
  ['ctrl+space', press(' ', 'Space')],
  ['ctrl+space', press(' ', 'Space', 'ctrl shift')],
  ['ctrlright', press('Control', 'ControlLeft', 'ctrl')],
  ['a', press('q', 'KeyA')],
  ['ctrl+d', press('e', 'KeyD', 'ctrl')],
])('%s is not %j', (binding, event) => expect(matchesKey(binding, event)).toBe(false));

test.each([
  [undefined, 'AltLeft', 'alt', true],
  [undefined, 'AltLeft', 'alt shift', false],
  ['dead', 'AltLeft', 'alt', true],
  ['', 'AltLeft', 'alt', false],
  ['altleft', 'AltRight', 'alt', false],
  ['altleft', '', 'alt', true],
  ['x', 'KeyX', '', true],
])('multi-select on %s with %s down and %s held: %s', (treeMultiSelect, code, held, expected) => {
  writeBindings({ treeMultiSelect });
  trackPressedKeys();
  fireEvent.keyDown(window, { code });
  expect(isMultiSelectHeld(press('', '', held))).toBe(expected);
  fireEvent.blur(window);
  expect(isMultiSelectHeld()).toBe(false);
});

test('an emptied binding is off, a missing one the default, and held keys are never global', () => {
  writeBindings({ disconnect: '', disconnectAll: '', toggleAway: 'dead', muteOn: 'Control+KeyQ' });
  expect(globalHotkeyList().map(({ binding }) => binding)).toEqual(['m', 'ctrl+q', 'k']);
});
