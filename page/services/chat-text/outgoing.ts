import { tagBareLinks } from './links';
import { markdownToBbcode } from './markdown';

export interface Formatting {
  markdown: boolean;
  bbcode: boolean;
  detectUrls: boolean;
}

/** What the user typed, as it goes to the server. */
export function prepareOutgoing(typed: string, { markdown, bbcode, detectUrls }: Formatting): string {
  const text = markdown ? markdownToBbcode(typed) : bbcode ? typed : typed.replaceAll('[', '\\[');
  return (detectUrls ? tagBareLinks(text) : text).replace(/(?<!\n)\n+$/, '');
}
