// Chooses what to broadcast, before anything is captured for others.
import { useEffect } from 'react';
import { ownChannelId } from '../../services/tree/nodes';
import { useConnectedId, useMainStore } from '../../store';
import { isShown } from '../../store/access';
import { CameraPicker } from './CameraPicker';
import { ScreenPicker } from './ScreenPicker';
import { closePicker, useSharing } from './state';

export function SourcePicker() {
  const picker = useSharing((state) => state.picker);
  const isConnected = useConnectedId() !== null;
  const channelId = useMainStore(({ tree }) => ownChannelId(tree));
  // What is chosen for those in one channel isn't for others to whom an administrator moves the user.
  const isOver = picker !== null && !(isConnected && isShown(picker.at) && picker.channelId === channelId);
  useEffect(() => {
    if (isOver) closePicker();
  }, [isOver]);
  if (!picker || isOver) return null;
  return picker.slot === 'screen' ? <ScreenPicker replacing={picker.replacing} /> : <CameraPicker />;
}
