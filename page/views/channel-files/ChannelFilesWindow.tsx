import { EmptyState } from '../../ui';
import { useI18n } from '../../i18n';
import { useOpening } from '../../window/route';
import { useWindow } from '../../window/use-window';
import { FileBrowser } from './FileBrowser';

/** The files that a server keeps for a channel. For a music bot it offers songs to add to its playlist. */
export default function ChannelFilesWindow() {
  const { t } = useI18n();
  const { query } = useOpening();
  const [channelId, channelName, botId] = ['channelId', 'channelName', 'pickAudioForBotId'].map(
    (name) => query.get(name) ?? '',
  );
  const channel = { id: channelId, name: channelName || 'Channel' };
  useWindow(t(botId ? 'channelFiles.pickTitle' : 'channelFiles.windowTitle', { channel: channel.name }));
  if (!channelId) return <EmptyState>{t('channelFiles.noChannel')}</EmptyState>;
  return (
    <FileBrowser channel={channel} botId={botId} botDatabaseId={Number(query.get('botDatabaseId')) || undefined} />
  );
}
