import { readText, useStored, useStoredFlag, writeSetting } from '../../lib/settings';
import { type Preset, PRESETS } from './quality';

export type Background = 'off' | 'blur' | 'image';

const MODE_KEY = 'orvane.settings.camera.backgroundMode';
const IMAGE_KEY = 'orvane.settings.camera.backgroundImage';
const CAMERA_KEY = 'orvane.settings.camera.deviceId';
const SOUND_KEY = 'orvane.settings.screenShare.includeAudio';
const PRESET_KEY = 'orvane.settings.screenShare.preset';

function storedBackground(): Background {
  const stored = readText(MODE_KEY);
  if (stored === 'blur' || stored === 'image') return stored;
  return stored === 'true' ? 'blur' : 'off'; // as older versions wrote it
}

export const videoPreferences = {
  background: storedBackground,
  /** A JPEG picture as a data URL; "" for none. */
  image: () => readText(IMAGE_KEY) ?? '',
  camera: () => readText(CAMERA_KEY) ?? '',
  /** Whether a shared screen comes with what other programs play. */
  useWithSound: () => useStoredFlag(SOUND_KEY, false),
  usePreset: () =>
    useStored(PRESET_KEY, (): Preset => PRESETS.find((preset) => preset === readText(PRESET_KEY)) ?? 'standard'),

  storeBackground(mode: Background, image: string): void {
    writeSetting(MODE_KEY, mode);
    writeSetting(IMAGE_KEY, image || null);
  },
  storeCamera: (id: string) => writeSetting(CAMERA_KEY, id || null),
  storeWithSound: (on: boolean) => writeSetting(SOUND_KEY, on),
  storePreset: (preset: Preset) => writeSetting(PRESET_KEY, preset),
};
