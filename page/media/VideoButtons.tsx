// In the toolbar: share the screen, share the camera, watch a video together.
import { useEffect } from 'react';
import { useI18n } from '../i18n';
import { useConnectedId } from '../store';
import { useMediaPanel } from '../store/media-panel';
import { IconButton } from '../ui';
import { SpriteIcon } from '../ui/SpriteIcon';
import { choose, fetchRights, isShared, NO_RIGHTS_KNOWN, useSharing } from './sharing/state';
import { SLOTS, type VideoSlot } from './slots';

const ICONS = { screen: 'client-share_screen', camera: 'client-video_muted' };
/** The server tells the rights of a new client a little after it has entered. */
const RIGHTS_LATER_MS = 3000;

function useRights(connectionId: string | null): void {
  useEffect(() => {
    if (!connectionId) return useSharing.setState({ rights: NO_RIGHTS_KNOWN });
    let isOver = false;
    const look = async () => {
      const rights = await fetchRights(connectionId);
      if (rights && !isOver) useSharing.setState({ rights });
    };
    void look();
    const timer = setTimeout(look, RIGHTS_LATER_MS);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [connectionId]);
}

async function toggle(slot: VideoSlot): Promise<void> {
  if (!isShared(slot)) return choose(slot, false);
  const { stop } = await import('./sharing/sharing');
  await stop(slot);
}

export function VideoButtons() {
  const { t } = useI18n();
  const connectionId = useConnectedId();
  useRights(connectionId);
  const { status, rights, isSwitching } = useSharing();
  const isStarting = SLOTS.some((slot) => status[slot] === 'starting');
  const titles = {
    screen: [t('screenShare.screenNoPermission'), t('screenShare.screenStart'), t('screenShare.screenStop')],
    camera: [t('screenShare.cameraNoPermission'), t('screenShare.cameraStart'), t('screenShare.cameraStop')],
  };
  return (
    <>
      {SLOTS.map((slot) => {
        const isOn = status[slot] === 'sharing';
        const [denied, start, stop] = titles[slot];
        // What runs can be stopped, wherever the user is.
        const canPress = isOn || (connectionId !== null && !isStarting && rights[slot]);
        return (
          <IconButton
            key={slot}
            className="toolbar-btn"
            label={isOn ? stop : rights[slot] ? start : denied}
            pressed={isOn}
            disabled={!canPress || (slot === 'screen' && isSwitching)}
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
