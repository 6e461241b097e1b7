// Chooses what to broadcast, before anything is captured for others.
import { useEffect } from 'react';
import { useMainStore } from '../../store';
import { CameraPicker } from './CameraPicker';
import { ScreenPicker } from './ScreenPicker';
import { closePicker, useSharing } from './state';

export function SourcePicker() {
  const picker = useSharing((state) => state.picker);
  const connected = useMainStore((state) => state.connectionState === 'connected');
  useEffect(() => {
    if (!connected) closePicker();
  }, [connected]);
  if (!picker) return null;
  return picker.slot === 'screen' ? <ScreenPicker replacing={picker.replacing} /> : <CameraPicker />;
}
