import { useEffect } from 'react';
import { hasModal } from '../../ui/Modal';

/** In the order of F6: each pane, and what takes the focus there, if not the pane itself. The first that shows does. */
const PANES = [
  ['.toolbar', 'button:enabled'],
  ['.channel-tree-pane', '.tree-row[tabindex="0"]', 'button:enabled'],
  ['.side-panel, .main-area .chat-area', 'textarea:enabled', '[role="tab"][tabindex="0"]'],
  ['.server-log'],
];

function stops() {
  return PANES.flatMap(([pane, ...wanted]) => {
    const element = document.querySelector<HTMLElement>(pane);
    if (!element) return [];
    const inside = wanted.flatMap((selector) => [...element.querySelectorAll<HTMLElement>(selector)]);
    const target = wanted.length > 0 ? inside.find((one) => one.getClientRects().length > 0) : element;
    return target ? [{ element, target }] : [];
  });
}

function onKey(event: KeyboardEvent): void {
  if (event.key !== 'F6' || event.defaultPrevented || hasModal()) return;
  event.preventDefault();
  const panes = stops();
  const at = panes.findIndex(({ element }) => element.contains(document.activeElement));
  const next = event.shiftKey ? (at < 0 ? panes.length : at) - 1 + panes.length : at + 1;
  panes[next % panes.length]?.target.focus();
}

/** F6 leads from pane to pane, Shift+F6 back. */
export function usePaneKeys(): void {
  useEffect(() => {
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, []);
}
