// All of video that is loaded before anybody needs it: who broadcasts, and who watches something together.
import { lazy, Suspense, useEffect, useRef } from 'react';
import { useI18n } from '../i18n';
import { useConnectedId } from '../store';
import { useMediaPanel } from '../store/media-panel';
import { followBroadcasts, useBroadcasters } from './watching/broadcasts';
import { useSharing } from './sharing/state';
import { followRooms, isJoinable, useRooms, useRoomsAt } from './together/rooms';

const Video = lazy(() => import('./Video'));

/** Once, in the main window. */
export function VideoEntry() {
  const connectionId = useConnectedId();
  const count = useBroadcasters().length;
  const isSharing = useSharing(
    ({ owner, captures }) => owner?.connectionId === connectionId && Object.keys(captures).length > 0,
  );
  const isChoosing = useSharing(({ picker, message }) => picker !== null || message !== '');
  const isWatching = useRooms((rooms) => Object.keys(rooms).length > 0);
  const filmCount = useRoomsAt().filter(isJoinable).length;
  const isAsked = useMediaPanel((panel) => panel.watchTogetherOpenRequested);
  const hasDock = useMediaPanel((panel) => panel.slot !== null);
  const isLoaded = useRef(false);

  useEffect(() => followBroadcasts(connectionId), [connectionId]);
  useEffect(followRooms, []);
  useEffect(() => useMediaPanel.getState().setWatchCount(filmCount), [filmCount]);
  useEffect(() => {
    useMediaPanel.getState().setOwn(isSharing ? connectionId : null);
  }, [isSharing, connectionId]);
  useEffect(() => {
    useMediaPanel.getState().setVideoCount(hasDock ? count + Number(isSharing) : 0);
  }, [hasDock, count, isSharing]);

  isLoaded.current ||= count > 0 || isChoosing || isWatching || isAsked;
  return isLoaded.current ? (
    <Suspense fallback={null}>
      <Video connectionId={connectionId} />
    </Suspense>
  ) : null;
}

/** Where the side panel shows the videos. */
export function VideoDock({ hidden }: { hidden: boolean }) {
  const { t } = useI18n();
  const { setSlot } = useMediaPanel.getState();
  return (
    <div
      className="side-panel-page video-slot"
      role="tabpanel"
      aria-label={t('channelVideo.videoTab')}
      ref={setSlot}
      hidden={hidden}
    />
  );
}
