// What video needs once somebody broadcasts, watches or is about to.
import './video.css';
import { useEffect } from 'react';
import { useI18n } from '../i18n';
import { Button, Notice } from '../ui';
import { ChannelVideo } from './watching/ChannelVideo';
import { ShareSound } from './watching/ShareSound';
import { dismissMessage, followSharing, stopAll } from './sharing/sharing';
import { useSharing } from './sharing/state';
import { SourcePicker } from './sharing/SourcePicker';
import { WatchTogether } from './together/WatchTogether';
import { followWatching } from './watching/watching';

function Message() {
  const { t } = useI18n();
  const { message, offersEnd } = useSharing();
  const end = () => {
    stopAll();
    dismissMessage();
  };
  if (!message) return null;
  return (
    <div className="video-message">
      <Notice kind="error" onDismiss={dismissMessage}>
        {message} {offersEnd && <Button onClick={end}>{t('tray.stopSharing')}</Button>}
      </Notice>
    </div>
  );
}

export default function Video({ connectionId }: { connectionId: string | null }) {
  useEffect(followSharing, []);
  // Another connection's broadcasts are other ones.
  useEffect(followWatching, [connectionId]);
  return (
    <>
      <Message />
      <SourcePicker />
      <ChannelVideo />
      <ShareSound />
      <WatchTogether />
    </>
  );
}
