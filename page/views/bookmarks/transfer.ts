// Bookmarks out to a file and in from a file or the earlier client. Each answers what to report; "" when cancelled.
import { orvaneInvoke } from '../../bridge';
import { t } from '../../i18n';
import { takeBookmarks } from '../../store/bookmarks';

const filters = [{ name: 'JSON', extensions: ['json'] }];

export async function exportBookmarks(): Promise<string> {
  const dialog = { title: t('bookmarks.exportTitle'), defaultPath: 'orvane-bookmarks.json', filters };
  const path = await orvaneInvoke('app:show-save-dialog', dialog);
  if (!path) return '';
  await orvaneInvoke('bookmarks:export-file', path);
  return t('bookmarks.exported');
}

export async function importBookmarks(): Promise<string> {
  const path = await orvaneInvoke('app:show-open-dialog', { title: t('bookmarks.importTitle'), filters });
  if (typeof path !== 'string') return '';
  takeBookmarks(await orvaneInvoke('bookmarks:import-file', path));
  // Whoever made the file doesn't decide where this user is at the next start.
  return `${t('bookmarks.imported')}. ${t('bookmarks.importedStartup')}`;
}

export async function takeOverBookmarks(): Promise<string> {
  const { bookmarks, imported: count, skipped } = await orvaneInvoke('bookmarks:import-legacy');
  takeBookmarks(bookmarks);
  return count > 0 ? t('bookmarks.legacyImported', { count, skipped }) : t('bookmarks.legacyNothingNew', { skipped });
}
