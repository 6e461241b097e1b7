import type { KeyboardEvent, MouseEvent } from 'react';
import { orvaneSend } from '../../bridge';
import { showClientLinkMenu } from '../../menus/tree-menus';
import { parseClientLink } from '../../services/chat-text/links';

/** True when the event came from a client's name. */
export function openClientMenu(event: MouseEvent | KeyboardEvent): boolean {
  const link = (event.target as Element).closest<HTMLElement>('[data-client-href]');
  const client = link && parseClientLink(link.dataset.clientHref!);
  if (!client) return false;
  event.preventDefault();
  const { left, bottom } = link.getBoundingClientRect();
  const [x, y] = 'clientX' in event ? [event.clientX, event.clientY] : [left, bottom];
  void showClientLinkMenu(client, x, y);
  return true;
}

/** Links open in the preview window, never in this one. */
export function openClickedLink(event: MouseEvent): void {
  const link = (event.target as Element).closest('a');
  if (!link) return;
  event.preventDefault();
  orvaneSend('app:open-url-preview', link.getAttribute('href')!);
}

/** For an element around texts of others. */
export const foreignText = {
  onClick: (event: MouseEvent) => void (openClientMenu(event) || openClickedLink(event)),
  onContextMenu: (event: MouseEvent) => void openClientMenu(event),
  onKeyDown: (event: KeyboardEvent) => void (event.key === 'Enter' && openClientMenu(event)),
};
