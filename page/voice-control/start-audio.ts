import { orvaneInvoke } from '../bridge';
import { loadMergedAudioPreferences, syncAudioPreferencesToLocalStorage } from '../services/audio/preferences';
import { mainStore } from '../store';

/** Never fails: nothing else must wait in vain for the sound. */
export async function applyPersistedAudioSettings(): Promise<void> {
  try {
    const preferences = await loadMergedAudioPreferences();
    // Before the next wait, so that it undoes nothing that the user sets meanwhile.
    syncAudioPreferencesToLocalStorage(preferences);
    await orvaneInvoke('voice:apply-startup-preferences', preferences);
    const { voiceActivation, pushToTalk, activationThreshold } = preferences;
    await mainStore().setVoiceMode(voiceActivation, pushToTalk, activationThreshold);
  } catch (error) {
    console.warn('[startup] applying persisted audio settings failed', error);
  }
}
