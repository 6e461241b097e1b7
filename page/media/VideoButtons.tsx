// In the toolbar: share the screen, share the camera, watch a video together.
import { useEffect } from 'react';
import { orvaneOn } from '../bridge';
import { useI18n } from '../i18n';
import { ownChannelId } from '../services/tree/nodes';
import { useConnectedId, useMainStore } from '../store';
import { here, isOfActiveConnection } from '../store/access';
import { useMediaPanel } from '../store/media-panel';
import { IconButton } from '../ui';
import { SpriteIcon } from '../ui/SpriteIcon';
import { choose, fetchRights, isShared, NO_RIGHTS_KNOWN, useSharing } from './sharing/state';
import { SLOTS, type VideoSlot } from './slots';

const ICONS = { screen: 'client-share_screen', camera: 'client-video_muted' };
/** The server tells the rights in a channel a little after the client has entered it. */
const RIGHTS_LATER_MS = 3000;
/** They come one by one. */
const RIGHTS_TOGETHER_MS = 200;

/** They are those of the own channel. */
function useRights(connectionId: string | null, channelId?: string): void {
  useEffect(() => {
    if (!connectionId) return useSharing.setState({ rights: NO_RIGHTS_KNOWN });
    let isOver = false;
    const look = async () => {
      const rights = await fetchRights(here());
      if (rights && !isOver) useSharing.setState({ rights });
    };
    void look();
    const later = setTimeout(look, RIGHTS_LATER_MS);
    let soon: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = orvaneOn('permissions:on-own-changed', (event) => {
      if (!isOfActiveConnection(event as object)) return;
      clearTimeout(soon);
      soon = setTimeout(look, RIGHTS_TOGETHER_MS);
    });
    return () => {
      isOver = true;
      clearTimeout(later);
      clearTimeout(soon);
      unsubscribe();
    };
  }, [connectionId, channelId]);
}

async function toggle(slot: VideoSlot): Promise<void> {
  if (useSharing.getState().status[slot] !== 'starting' && !isShared(slot)) return choose(slot, false);
  const { stop } = await import('./sharing/sharing');
  await stop(slot);
}

export function VideoButtons() {
  const { t } = useI18n();
  const connectionId = useConnectedId();
  const channelId = useMainStore(({ tree }) => ownChannelId(tree));
  useRights(connectionId, channelId);
  const { status, rights } = useSharing();
  const isStarting = SLOTS.some((slot) => status[slot] === 'starting');
  const titles = {
    screen: [t('screenShare.screenNoPermission'), t('screenShare.screenStart'), t('screenShare.screenStop')],
    camera: [t('screenShare.cameraNoPermission'), t('screenShare.cameraStart'), t('screenShare.cameraStop')],
  };
  return (
    <>
      {SLOTS.map((slot) => {
        // A start can be ended too: the desktop's own picker may never answer.
        const isOn = status[slot] === 'sharing' || status[slot] === 'starting';
        const [denied, start, stop] = titles[slot];
        // What runs can be stopped, wherever the user is. Nothing begins before it is known who would see it.
        const canPress = isOn || (connectionId !== null && channelId !== undefined && !isStarting && rights[slot]);
        return (
          <IconButton
            key={slot}
            className="toolbar-btn"
            label={isOn ? stop : rights[slot] ? start : denied}
            pressed={isOn}
            disabled={!canPress}
            onClick={() => void toggle(slot)}
          >
            <SpriteIcon id={ICONS[slot]} size={18} />
          </IconButton>
        );
      })}
      <span className="toolbar-separator" />
      <IconButton
        className="toolbar-btn"
        label={t('watchTogether.title')}
        disabled={!connectionId}
        onClick={() => useMediaPanel.getState().requestWatchTogether()}
      >
        <SpriteIcon id="client-w2g" size={18} />
      </IconButton>
    </>
  );
}
