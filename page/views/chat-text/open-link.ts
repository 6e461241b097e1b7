import type { MouseEvent } from 'react';
import { orvaneSend } from '../../bridge';

/** For an element around texts of others: their links open in the preview window, never in this one. */
export function openClickedLink(event: MouseEvent): void {
  const link = (event.target as Element).closest('a');
  if (!link) return;
  event.preventDefault();
  orvaneSend('app:open-url-preview', link.getAttribute('href')!);
}
