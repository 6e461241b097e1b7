// Chooses what to broadcast, before anything is captured for others.
import { useEffect } from 'react';
import { useConnectedId } from '../../store';
import { isShown } from '../../store/access';
import { CameraPicker } from './CameraPicker';
import { ScreenPicker } from './ScreenPicker';
import { closePicker, useSharing } from './state';

export function SourcePicker() {
  const picker = useSharing((state) => state.picker);
  const isConnected = useConnectedId() !== null;
  const isOver = picker !== null && !(isConnected && isShown(picker.at));
  useEffect(() => {
    if (isOver) closePicker();
  }, [isOver]);
  if (!picker || isOver) return null;
  return picker.slot === 'screen' ? <ScreenPicker replacing={picker.replacing} /> : <CameraPicker />;
}
