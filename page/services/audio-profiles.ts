// The ways of sending that the menu and the connect dialog offer.
import { t } from '../i18n';
import { mainStore, useMainStore } from '../store';
import { chooseDevice } from './audio-devices';
import { asList, asRecord, asText, cachedJson, useStoredText, writeSetting } from './settings';

export interface AudioProfile {
  id: string;
  name: string;
  inputDeviceId: string;
  outputDeviceId: string;
  voiceActivation: boolean;
  pushToTalk: boolean;
  activationThreshold: number;
}

const ACTIVE_KEY = 'orvane.audioProfile.active';
const BUILT_IN = [
  { id: 'ptt', name: 'Push-to-Talk', pushToTalk: true },
  { id: 'default', name: 'Dauersenden' },
  { id: 'vad', name: 'Voice Activation', voiceActivation: true },
];

function profileOf(stored: unknown): AudioProfile {
  const { id, name, inputDeviceId, outputDeviceId, voiceActivation, pushToTalk, activationThreshold } =
    asRecord(stored);
  return {
    id: asText(id),
    name: asText(name),
    inputDeviceId: asText(inputDeviceId) || 'default',
    outputDeviceId: asText(outputDeviceId) || 'default',
    voiceActivation: voiceActivation === true,
    pushToTalk: pushToTalk === true,
    activationThreshold: typeof activationThreshold === 'number' ? activationThreshold : 50,
  };
}

export const audioProfiles = cachedJson('orvane.audioProfiles', (stored) =>
  (asList(stored).length > 0 ? asList(stored) : BUILT_IN).map(profileOf),
);

/** The one that sends as the voice engine does now; of several, the one chosen last. */
export function useActiveAudioProfile(): AudioProfile | undefined {
  const chosenId = useStoredText(ACTIVE_KEY);
  const pushToTalk = useMainStore((state) => Boolean(state.voiceState.pushToTalk));
  const voiceActivation = useMainStore((state) => Boolean(state.voiceState.voiceActivation));
  const matching = audioProfiles().filter(
    (profile) => profile.pushToTalk === pushToTalk && (pushToTalk || profile.voiceActivation === voiceActivation),
  );
  return matching.find(({ id }) => id === chosenId) ?? matching.at(0);
}

/** A profile without a device of its own leaves the user's choice alone. */
export async function applyAudioProfile(profile: AudioProfile): Promise<void> {
  for (const direction of ['input', 'output'] as const) {
    const id = profile[`${direction}DeviceId`];
    if (id !== 'default') await chooseDevice(direction, { id, name: '' });
  }
  await mainStore().setVoiceMode(profile.voiceActivation, profile.pushToTalk, profile.activationThreshold);
  writeSetting(ACTIVE_KEY, profile.id);
  mainStore().pushLocalEvent(t('menu.event.audioProfileActive', { name: profile.name }));
}
