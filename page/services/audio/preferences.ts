// The audio settings exist twice: in the voice engine's file and in local storage. Local storage wins, except for the
// devices.
import { orvaneInvoke } from '../../bridge';
import type { NativeAudioBackend, PersistedAudioPreferences } from '../../contract';
import {
  coerceNativeAudioBackendForPlatform,
  type DeviceSelection,
  linuxStartupDeviceSelection,
} from '../../contract/audio-devices';
import { clamp } from '../../lib/numbers';
import { readFlag, readNumber, readText, writeSetting } from '../../lib/settings';
import { thresholdOf } from './level';

export type Direction = 'input' | 'output';
type Preferences = Omit<PersistedAudioPreferences, 'voiceActivationMode'>;

export const PLATFORM = 'linux';
export const audioKey = (name: string) => `orvane.settings.audio.${name}`;
/** The web view's own id for the output device, as it was last found. */
export const SINK_KEY = audioKey('browserOutputSinkId');
export const forgetSink = () => writeSetting(SINK_KEY, null);

const WITHOUT_ENGINE = {
  captureBackend: 'auto',
  playbackBackend: 'auto',
  masterVolume: 70,
  microphoneVolume: 100,
  playbackBoost: 100,
  voiceActivation: false,
  pushToTalk: true,
  activationThreshold: 50,
  autoGain: false,
  echoCancellation: false,
};

export function backendOf(stored: unknown): NativeAudioBackend {
  return coerceNativeAudioBackendForPlatform(stored, PLATFORM);
}

export function storedDevice(direction: Direction): DeviceSelection {
  return linuxStartupDeviceSelection({
    id: readText(audioKey(`${direction}DeviceId`)) ?? '',
    name: readText(audioKey(`${direction}DeviceName`)) ?? '',
  });
}

/** A device without a name keeps the stored one; the system default has none. */
export function storeDevice(direction: Direction, { id, name }: DeviceSelection): void {
  if (direction === 'output') forgetSink();
  writeSetting(audioKey(`${direction}DeviceId`), id);
  if (id === 'default' || name) writeSetting(audioKey(`${direction}DeviceName`), id === 'default' ? null : name);
}

export function deviceOf(preferences: Preferences, direction: Direction): DeviceSelection {
  return { id: preferences[`${direction}DeviceId`], name: preferences[`${direction}DeviceName`] };
}

export function deviceFields(input: DeviceSelection, output: DeviceSelection) {
  return {
    inputDeviceId: input.id,
    inputDeviceName: input.name,
    outputDeviceId: output.id,
    outputDeviceName: output.name,
  };
}

export async function loadMergedAudioPreferences(): Promise<Preferences> {
  const engine = await orvaneInvoke('voice:get-persisted-audio-preferences').catch(() => null);
  const known = { ...WITHOUT_ENGINE, ...engine };
  const device = (direction: Direction) =>
    engine ? linuxStartupDeviceSelection(deviceOf(engine, direction)) : storedDevice(direction);
  const backend = (name: 'captureBackend' | 'playbackBackend') => backendOf(readText(audioKey(name)) ?? known[name]);
  // The engine refuses a whole record for one fraction.
  const whole = (name: 'masterVolume' | 'microphoneVolume' | 'playbackBoost', least: number, most: number) =>
    clamp(Math.round(readNumber(audioKey(name), known[name])), least, most);
  const flag = (name: 'voiceActivation' | 'pushToTalk' | 'autoGain' | 'echoCancellation') =>
    readFlag(audioKey(name), known[name]);
  const wasSwitchedOn = engine?.rnnoise || readFlag(audioKey('rnnoise'), false);
  const strength =
    engine?.noiseSuppressionStrength ?? readNumber(audioKey('noiseSuppressionStrength'), wasSwitchedOn ? 70 : 0);
  const noiseSuppressionStrength = clamp(Math.round(strength), 0, 100);

  return {
    ...deviceFields(device('input'), device('output')),
    captureBackend: backend('captureBackend'),
    playbackBackend: backend('playbackBackend'),
    masterVolume: whole('masterVolume', 0, 100),
    microphoneVolume: whole('microphoneVolume', 0, 300),
    playbackBoost: whole('playbackBoost', 100, 200),
    voiceActivation: flag('voiceActivation'),
    pushToTalk: flag('pushToTalk'),
    activationThreshold: thresholdOf(readNumber(audioKey('activationThreshold'), known.activationThreshold)),
    noiseSuppressionStrength,
    rnnoise: noiseSuppressionStrength > 0,
    autoGain: flag('autoGain'),
    echoCancellation: flag('echoCancellation'),
  };
}

export function syncAudioPreferencesToLocalStorage(preferences: Preferences): void {
  for (const [name, value] of Object.entries(preferences)) {
    if (!name.includes('Device')) writeSetting(audioKey(name), value);
  }
  storeDevice('input', deviceOf(preferences, 'input'));
  storeDevice('output', deviceOf(preferences, 'output'));
}
