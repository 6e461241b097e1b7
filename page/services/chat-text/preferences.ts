import { useMemo } from 'react';
import { asRecord, cachedJson, useStored, useStoredFlag, writeJson } from '../../lib/settings';
import type { Formatting } from './outgoing';

export const useChatSetting = (name: string, fallback: boolean) =>
  useStoredFlag(`orvane.settings.chat.${name}`, fallback);

export function useFormatting(): Formatting {
  const markdown = useChatSetting('markdown', true);
  const bbcode = useChatSetting('bbcode', false);
  const detectUrls = useChatSetting('detectUrl', true);
  return useMemo(() => ({ markdown, bbcode, detectUrls }), [markdown, bbcode, detectUrls]);
}

const DISPLAY = 'dvk2.chat.display';
const DEFAULTS = { showEmoticons: true, showLineMarkers: false, bubbles: true };
export type ChatDisplay = typeof DEFAULTS;

const readDisplay = cachedJson(DISPLAY, (stored): ChatDisplay => ({ ...DEFAULTS, ...asRecord(stored) }));

export const useChatDisplay = () => useStored(DISPLAY, readDisplay);

export function toggleChatDisplay(name: keyof ChatDisplay): void {
  writeJson(DISPLAY, { ...readDisplay(), [name]: !readDisplay()[name] });
}
