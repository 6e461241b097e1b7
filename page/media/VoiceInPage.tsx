import { useEffect } from 'react';
import { useMainStore } from '../store';

/** The program's own engine carries the voice. Only where it says that it doesn't, the page has to. */
export function VoiceInPage() {
  const isNeeded = useMainStore(({ voiceState }) => !voiceState.nativeVoice);
  useEffect(() => {
    if (!isNeeded) return;
    const started = import('./voice/in-page-voice').then(({ startVoiceInPage }) => startVoiceInPage());
    started.catch((error) => console.error('[voice] the page has no voice', error));
    return () =>
      void started.then(
        (stop) => stop(),
        () => {},
      );
  }, [isNeeded]);
  return null;
}
