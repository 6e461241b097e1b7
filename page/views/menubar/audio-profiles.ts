import { orvaneInvoke } from '../../bridge';
import type { VoiceState } from '../../contract';
import { t } from '../../i18n';
import { asList, readJson, readText, writeSetting } from '../../services/settings';
import { mainStore } from '../../store';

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
const PLAIN = {
  inputDeviceId: 'default',
  outputDeviceId: 'default',
  voiceActivation: false,
  pushToTalk: false,
  activationThreshold: 50,
};
const BUILT_IN: AudioProfile[] = [
  { ...PLAIN, id: 'ptt', name: 'Push-to-Talk', pushToTalk: true },
  { ...PLAIN, id: 'default', name: 'Dauersenden' },
  { ...PLAIN, id: 'vad', name: 'Voice Activation', voiceActivation: true },
];

export function audioProfiles(): AudioProfile[] {
  const stored = asList(readJson('orvane.audioProfiles')) as AudioProfile[];
  return stored.length > 0 ? stored.map((profile) => ({ ...PLAIN, ...profile })) : BUILT_IN;
}

/** The settings window changes the mode too, so the one chosen last counts only while the engine agrees with it. */
export function activeAudioProfile(profiles: AudioProfile[], voice: VoiceState): AudioProfile | undefined {
  const fitting = profiles.filter(
    (it) => it.pushToTalk === voice.pushToTalk && (it.pushToTalk || it.voiceActivation === voice.voiceActivation),
  );
  return fitting.find(({ id }) => id === (readText(ACTIVE_KEY) ?? 'ptt')) ?? fitting[0];
}

export async function applyAudioProfile(profile: AudioProfile): Promise<void> {
  // The mode first: who chooses push-to-talk wants the microphone closed even if a device then fails.
  await mainStore().setVoiceMode(profile.voiceActivation, profile.pushToTalk, profile.activationThreshold);
  for (const direction of ['input', 'output'] as const) {
    const name = readText(`orvane.settings.audio.${direction}DeviceName`) || undefined;
    await orvaneInvoke(`voice:set-${direction}-device`, { id: profile[`${direction}DeviceId`], name });
  }
  writeSetting(ACTIVE_KEY, profile.id);
  mainStore().pushLocalEvent(t('menu.event.audioProfileActive', { name: profile.name }));
}
