import { t } from '../../i18n';
import { showToast } from '../../store/event-log';

/** More than any server takes. The web view lays a long text out anew at each letter, and all windows wait for it. */
const MOST_LETTERS = 20_000;

function refuseLong(event: Event, data: DataTransfer | null): void {
  const [field] = event.composedPath();
  if (!(field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement)) return;
  const { value, selectionStart, selectionEnd, maxLength } = field;
  const kept = value.length - ((selectionEnd ?? 0) - (selectionStart ?? 0));
  // Of a long text, the web view would drop the end without a word.
  const most = field instanceof HTMLTextAreaElement && maxLength > 0 ? maxLength : MOST_LETTERS;
  if (kept + (data?.getData('text') ?? '').length <= most) return;
  event.preventDefault();
  event.stopPropagation(); // whoever reads it again takes seconds
  showToast(t('window.pasteTooLong'));
}

/**
 * A page's "copy" button can put megabytes into the clipboard, and so can all of a log. Not later than this: the web view
 * takes its time for each line before it says what it is about to write.
 */
export function refuseLongPastes(): void {
  window.addEventListener('paste', (event) => refuseLong(event, event.clipboardData), true);
  window.addEventListener('drop', (event) => refuseLong(event, event.dataTransfer), true);
}
