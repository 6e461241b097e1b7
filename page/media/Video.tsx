// What video needs once somebody broadcasts, watches or is about to.
import './video.css';
import { useEffect } from 'react';
import { Notice } from '../ui';
import { ChannelVideo } from './watching/ChannelVideo';
import { ShareSound } from './watching/ShareSound';
import { dismissMessage, followSharing } from './sharing/sharing';
import { useSharing } from './sharing/state';
import { SourcePicker } from './sharing/SourcePicker';
import { WatchTogether } from './together/WatchTogether';
import { followWatching } from './watching/watching';

function Message() {
  const message = useSharing((state) => state.message);
  if (!message) return null;
  return (
    <div className="video-message">
      <Notice kind="error" onDismiss={dismissMessage}>
        {message}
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
