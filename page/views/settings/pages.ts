import { readText } from '../../lib/settings';
import { queryOf } from '../../window/route';
import { extensionsPage } from './extensions/ExtensionsPage';
import { forumPage } from './forum/ForumPage';
import { keymapPage } from './KeymapPage';
import { microphonePage } from './MicrophonePage';
import { notificationsPage } from './NotificationsPage';
import { soundsPage } from './SoundsPage';
import { speakerPage } from './SpeakerPage';
import { whisperPage } from './WhisperPage';
import { type Page, settingKey } from './page';

export const ACTIVE_PAGE_KEY = settingKey('activePage');

/** In the order of search results. */
export const PAGES: Page[] = [
  forumPage,
  keymapPage,
  notificationsPage,
  microphonePage,
  speakerPage,
  soundsPage,
  whisperPage,
  extensionsPage,
];

export const NAVIGATION: Record<string, Page[]> = {
  'settings.nav.account': [forumPage],
  'settings.nav.general': [notificationsPage, keymapPage, extensionsPage],
  'settings.nav.communication': [whisperPage],
  'settings.nav.audio': [microphonePage, speakerPage, soundsPage],
};

/** The page that the address names, else the one shown last. */
export function pageFor(hash: string): Page {
  const named = queryOf(hash).get('page')?.trim();
  const withId = (id?: string | null) => PAGES.find((page) => page.id === id);
  return withId(named === 'audio' ? 'microphone' : named) ?? withId(readText(ACTIVE_PAGE_KEY)) ?? microphonePage;
}
