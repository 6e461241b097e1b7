/**
 * Makes the menu key and Shift+F10 a right click on what has the focus. Left to itself, the web view clicks just
 * outside that element's corner, and so opens the menu of whatever lies behind it.
 */
export function installMenuKey(): void {
  window.addEventListener('keydown', (event) => {
    const asksForMenu = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey);
    if (!asksForMenu || event.defaultPrevented || !(event.target instanceof Element)) return;
    const { left, top, width, height } = event.target.getBoundingClientRect();
    const place = { clientX: left + Math.min(width / 2, 60), clientY: top + Math.min(height, 24) };
    const click = new MouseEvent('contextmenu', { bubbles: true, cancelable: true, button: 2, ...place });
    if (!event.target.dispatchEvent(click)) event.preventDefault();
  });
}
