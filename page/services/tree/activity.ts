import type { ClientActivity } from '../../contract';
import { t } from '../../i18n';

/** What somebody plays or listens to; undefined for anything else that a server may send. */
export function activityLabel(activity?: ClientActivity | null): string | undefined {
  const { kind, name, detail } = activity ?? {};
  if (!name?.trim()) return undefined;
  if (kind === 'game') return t('activity.playing', { name });
  if (kind === 'music')
    return detail ? t('activity.listeningTrack', { name, detail }) : t('activity.listening', { name });
}
