import { readText } from '../../lib/settings';
import { queryOf } from '../../window/route';
import { applicationPage } from './ApplicationPage';
import { chatPage } from './ChatPage';
import { extensionsPage } from './extensions/ExtensionsPage';
import { forumPage } from './forum/ForumPage';
import { keymapPage } from './KeymapPage';
import { languagePage } from './LanguagePage';
import { messagesPage } from './MessagesPage';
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
  applicationPage,
  messagesPage,
  languagePage,
  chatPage,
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
  'settings.nav.general': [applicationPage, languagePage, notificationsPage, keymapPage, extensionsPage],
  'settings.nav.communication': [chatPage, messagesPage, whisperPage],
  'settings.nav.audio': [microphonePage, speakerPage, soundsPage],
};

const FORMER_IDS: Record<string, string | undefined> = { audio: 'microphone', profiles: 'application' };

/** The page that the address names, else the one shown last. */
export function pageFor(hash: string): Page {
  const named = queryOf(hash).get('page')?.trim();
  const now = (id?: string | null) => (id && FORMER_IDS[id]) || id;
  const withId = (id?: string | null) => PAGES.find((page) => page.id === now(id));
  return withId(named) ?? withId(readText(ACTIVE_PAGE_KEY)) ?? applicationPage;
}
