// Which audio back ends a platform has, and what becomes of device choices that earlier versions stored.
import type { NativeAudioBackend } from './voice';

export interface DeviceSelection {
  id: string;
  name: string;
}

const BACKENDS: Record<string, NativeAudioBackend[]> = { linux: ['auto', 'alsa', 'pulse'], darwin: ['coreaudio'] };
const CURRENT_ID = /^(ma-|(wasapi|dsound|coreaudio|pulse|alsa|pipewire)-(in|out):|pulse-(sink|source):)/i;
const LEGACY_ID = /_(ALSA|PulseAudio|JACK|JACK Audio Connection Kit|OSS)$/;
export const SYSTEM_DEFAULT: DeviceSelection = { id: 'default', name: '' };

export function nativeAudioBackendsForPlatform(platform: string): NativeAudioBackend[] {
  return BACKENDS[platform.toLowerCase()] ?? ['wasapi', 'dsound'];
}

export function defaultNativeAudioBackend(platform: string): NativeAudioBackend {
  return nativeAudioBackendsForPlatform(platform)[0];
}

/** Takes whatever was stored. */
export function coerceNativeAudioBackendForPlatform(name: unknown, platform: string): NativeAudioBackend {
  return (
    nativeAudioBackendsForPlatform(platform).find((known) => known === name) ?? defaultNativeAudioBackend(platform)
  );
}

export function isSystemDefaultDeviceId(id?: string | null): boolean {
  return ['', 'default', 'communications'].includes(id?.trim() ?? '');
}

export function migrateLegacyAudioDeviceSelection(selection: DeviceSelection, platform: string) {
  const id = selection.id.trim();
  const migrated = platform.toLowerCase() === 'linux' && !CURRENT_ID.test(id) && LEGACY_ID.test(id);
  return { ...(migrated ? SYSTEM_DEFAULT : selection), migrated };
}

export function linuxStartupDeviceSelection(
  stored?: Partial<DeviceSelection> | null,
  fallback?: Partial<DeviceSelection> | null,
): DeviceSelection {
  const chosen = stored ?? fallback;
  const { id, name } = migrateLegacyAudioDeviceSelection(
    { id: chosen?.id?.trim() ?? '', name: chosen?.name?.trim() ?? '' },
    'linux',
  );
  return isSystemDefaultDeviceId(id) ? { ...SYSTEM_DEFAULT } : { id, name };
}
