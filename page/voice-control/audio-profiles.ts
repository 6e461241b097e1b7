// The ways of sending that the menu and the connect dialog offer.
import type { VoiceState } from '../contract';
import { t } from '../i18n';
import { asList, asRecord, asText, cachedJson, readText, writeSetting } from '../lib/settings';
import { chooseDevice } from '../services/audio/devices';
import { talkKeyHint } from '../services/keymap/shown';
import { mainStore } from '../store';

interface AudioProfile {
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

/** In the user's language, as long as it has the name that it was made with. */
export function audioProfileName({ id, name }: AudioProfile): string {
  return BUILT_IN.some((profile) => profile.id === id && profile.name === name) ? t(`menu.audioProfile.${id}`) : name;
}

/** The one that sends as the voice engine does now; of several, the one chosen last. */
export function activeAudioProfile({ pushToTalk, voiceActivation }: VoiceState): AudioProfile | undefined {
  const matching = audioProfiles().filter(
    (profile) => profile.pushToTalk === pushToTalk && (pushToTalk || profile.voiceActivation === voiceActivation),
  );
  return matching.find(({ id }) => id === readText(ACTIVE_KEY)) ?? matching.at(0);
}

/** A profile without a device of its own leaves the user's choice alone. */
export async function applyAudioProfile(profile: AudioProfile): Promise<void> {
  // The mode first: who chooses push-to-talk wants the microphone closed even if a device then fails.
  await mainStore().setVoiceMode(profile.voiceActivation, profile.pushToTalk, profile.activationThreshold);
  for (const direction of ['input', 'output'] as const) {
    const id = profile[`${direction}DeviceId`];
    if (id !== 'default') await chooseDevice(direction, { id, name: '' });
  }
  writeSetting(ACTIVE_KEY, profile.id);
  mainStore().pushLocalEvent(t('menu.event.audioProfileActive', { name: audioProfileName(profile) }));
  const hint = profile.pushToTalk && talkKeyHint();
  if (hint) mainStore().pushLocalEvent(hint);
}
