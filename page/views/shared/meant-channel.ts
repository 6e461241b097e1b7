import { t } from '../../i18n';
import { askConfirm } from '../../ui/confirm';

/** Before something is saved for a channel by its number: that passes to another one when the channel is gone. */
export async function isStillMeant(opened = '', now: string | undefined, signal: AbortSignal): Promise<boolean> {
  if (!opened || now === undefined || now.trim() === opened.trim()) return true;
  const message = t('channelEdit.otherChannel', { name: opened, now });
  return askConfirm({ title: t('common.save'), message, confirmLabel: t('common.save'), danger: true, signal });
}
