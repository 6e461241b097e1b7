import type { KeyboardEvent, MouseEvent } from 'react';
import { orvaneSend } from '../../bridge';
import type { Visit } from '../../contract';
import { t } from '../../i18n';
import type { Reading } from '../../menus/small-menus';
import { showClientLinkMenu } from '../../menus/tree-menus';
import { parseClientLink } from '../../services/chat-text/links';
import { copyText } from '../../window/prompt';

/** For an element around what doesn't come from the server in front: the menus of the names in it act there. */
export const from = ({ connectionId, visit }: Partial<Visit>) => ({
  'data-from': connectionId && JSON.stringify({ connectionId, visit }),
});

/** True when the event came from a client's name. */
export function openClientMenu(event: MouseEvent | KeyboardEvent): boolean {
  const link = (event.target as Element).closest<HTMLElement>('[data-client-href]');
  const client = link && parseClientLink(link.dataset.clientHref!);
  if (!client) return false;
  event.preventDefault();
  const { left, bottom } = link.getBoundingClientRect();
  const [x, y] = 'clientX' in event ? [event.clientX, event.clientY] : [left, bottom];
  const from = link.closest<HTMLElement>('[data-from]')?.dataset.from;
  void showClientLinkMenu(client, from && JSON.parse(from), x, y);
  return true;
}

/** Links open in the preview window, never in this one. */
export function openClickedLink(event: MouseEvent): void {
  const link = (event.target as Element).closest('a');
  if (!link) return;
  event.preventDefault();
  orvaneSend('app:open-url-preview', link.getAttribute('href')!);
}

/** Taken before the menu opens, which takes the focus. */
export const readingAt = (event: MouseEvent): Reading => ({
  selected: String(getSelection() ?? ''),
  link: (event.target as Element).closest('a')?.getAttribute('href') ?? undefined,
});

/** The entries that the menus of all lists have. */
export async function runReadingEntry(id: string | null, list: Element, { selected, link }: Reading): Promise<void> {
  if (id === 'chat.selectAll') getSelection()?.selectAllChildren(list);
  if (id === 'chat.openLink') orvaneSend('app:open-external', link!);
  if (id === 'chat.copyLink') await copyText(t('context.chat.copyLink'), link!);
  if (id === 'chat.copy') await navigator.clipboard.writeText(selected).catch(() => document.execCommand('copy'));
}

/** For an element around texts of others. */
export const foreignText = {
  onClick: (event: MouseEvent) => void (openClientMenu(event) || openClickedLink(event)),
  onContextMenu: (event: MouseEvent) => void openClientMenu(event),
  onKeyDown: (event: KeyboardEvent) => void (event.key === 'Enter' && openClientMenu(event)),
};
