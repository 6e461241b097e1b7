import { useEffect, useRef } from 'react';
import { captureKeyBinding, captureMouseBinding } from './keys';

interface Capture {
  active: boolean;
  takesMouse?: boolean;
  /** Whether Backspace and Delete take the binding away; else they are keys like any other. */
  deleteClears?: boolean;
  /** With the new binding, "" when the user cleared it, or null when they gave up. */
  onEnd(binding: string | null): void;
}

const MODIFIER_KEYS = ['Control', 'Alt', 'Shift', 'Meta'];

let captures = 0;

/** The window's hotkeys listened first, and must let such a key pass. */
export const isCapturingKey = () => captures > 0;

/** While active, the next key or mouse button becomes a binding, and nothing else in the window hears of it. */
export function useKeyCapture({ active, takesMouse = true, deleteClears = true, onEnd }: Capture): void {
  const end = useRef(onEnd);
  end.current = onEnd;

  useEffect(() => {
    if (!active) return;
    // A modifier counts when it is let go, since it may be the beginning of a combination.
    let modifiers = '';
    const swallow = (event: Event) => {
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key === 'Unidentified') return;
      swallow(event);
      if (event.repeat) return;
      const binding = captureKeyBinding(event);
      if (event.key === 'Escape') end.current(null);
      else if (deleteClears && (event.key === 'Backspace' || event.key === 'Delete')) end.current('');
      else if (MODIFIER_KEYS.includes(event.key)) modifiers = binding;
      else if (binding) end.current(binding);
    };
    const onKeyUp = (event: KeyboardEvent) => {
      swallow(event);
      if (modifiers) end.current(modifiers);
    };
    const onMouseDown = (event: MouseEvent) => {
      const binding = takesMouse && captureMouseBinding(event);
      if (!binding) return;
      swallow(event);
      end.current(binding);
    };
    const listening = new AbortController();
    const first = { capture: true, signal: listening.signal };
    window.addEventListener('keydown', onKeyDown, first);
    window.addEventListener('keyup', onKeyUp, first);
    window.addEventListener('mousedown', onMouseDown, first);
    captures++;
    return () => {
      captures--;
      listening.abort();
    };
  }, [active, takesMouse, deleteClears]);
}
