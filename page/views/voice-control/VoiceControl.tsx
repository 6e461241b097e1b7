import { useEffect } from 'react';
import { startGlobalHotkeys } from '../../voice-control/actions';
import { startIncomingWhispers } from '../../voice-control/incoming-whispers';
import { startKeys, startNativePtt } from '../../voice-control/keys';
import { startSpatialSeeding } from '../../voice-control/spatial-seeding';
import { startWhisperHolds } from '../../voice-control/whisper-holds';
import { hasRoute } from '../../window/windows';
import { EchoTestDialog } from './EchoTestDialog';

const IN_MAIN_WINDOW = [
  startNativePtt,
  startGlobalHotkeys,
  startWhisperHolds,
  startIncomingWhispers,
  startSpatialSeeding,
];

/** Makes a window's keys work on the voice engine. In the main window it also keeps the engine informed. */
export function VoiceControl() {
  useEffect(() => {
    const stops = [startKeys, ...(hasRoute() ? [] : IN_MAIN_WINDOW)].flatMap((start) => start());
    return () => stops.forEach((stop) => stop());
  }, []);
  return <EchoTestDialog />;
}
