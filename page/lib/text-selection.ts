/** The outermost element around it whose text may be selected. */
function selectableAround(node: Node | null): Element | null {
  let area = null;
  let element = node instanceof Element ? node : node?.parentElement;
  for (
    ;
    element && getComputedStyle(element).getPropertyValue('--selectable') === 'yes';
    element = element.parentElement
  )
    area = element;
  return area;
}

function onStart(event: Event): void {
  if (selectableAround(event.target as Node)) return;
  event.preventDefault();
  // Ctrl+A begins at the whole page, and means what has the keyboard.
  const focused = event.target === document.body && selectableAround(document.activeElement);
  if (focused) getSelection()?.selectAllChildren(focused);
}

function stayInside(): void {
  const selection = getSelection();
  const area = selection && !selection.isCollapsed && selectableAround(selection.anchorNode);
  if (!area || area.contains(selection.focusNode)) return;
  const goesOn = area.compareDocumentPosition(selection.focusNode!) & Node.DOCUMENT_POSITION_FOLLOWING;
  selection.extend(area, goesOn ? area.childNodes.length : 0);
}

/**
 * Only text below `--selectable: yes` can be selected: a drag that begins beside a control must not turn the whole
 * window blue. `user-select: none` would do this too, but the web view's process ends when a screen reader asks such an
 * element for a word.
 */
export function keepSelectionInTexts(): void {
  document.addEventListener('selectstart', onStart);
  document.addEventListener('selectionchange', stayInside);
}
