import { t } from '../../i18n';
import { pushLocalEvent } from '../../store/event-log';

/** What a button for copying tells beside its tick. */
export const loggedCopy = (what: string) => ({
  onCopied: () => pushLocalEvent(t('action.copied', { what })),
  onRefused: () => pushLocalEvent(t('action.copyFailed'), 'error'),
});
