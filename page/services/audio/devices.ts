import { orvaneInvoke } from '../../bridge';
import { type DeviceSelection, isSystemDefaultDeviceId, SYSTEM_DEFAULT } from '../../contract/audio-devices';
import { t } from '../../i18n';
import { mediaDevices } from '../../lib/media-devices';
import { type Direction, storeDevice } from './preferences';

export interface AudioDevice {
  id: string;
  name: string;
  isDefault: boolean;
}

export type Devices = Record<Direction, AudioDevice[]>;

export const NO_DEVICES: Devices = { input: [], output: [] };

const UNNAMED = { input: 'settings.nav.microphone', output: 'settings.nav.speaker' } as const;
const ID_PREFIXES = /^(ma-)?((wasapi|dsound|pulse|alsa|pipewire|coreaudio)-(in|out):|pulse-(sink|source):)?/;

/** The voice engine's, as against the web view's. */
export const isNativeDeviceId = (id: string) => id.startsWith('ma-');
export const nameInId = (id: string) => id.replace(ID_PREFIXES, '');

function named(direction: Direction, devices: AudioDevice[]): AudioDevice[] {
  return devices
    .filter(({ id }) => id)
    .map((device, index) => ({ ...device, name: device.name || `${t(UNNAMED[direction])} ${index + 1}` }));
}

export async function nativeDevices(): Promise<Devices> {
  const { inputs, outputs } = await orvaneInvoke('voice:get-devices');
  return {
    input: inputs.map(({ id, name, inputDefault }) => ({ id: id.trim(), name, isDefault: inputDefault })),
    output: outputs.map(({ id, name, outputDefault }) => ({ id: id.trim(), name, isDefault: outputDefault })),
  };
}

/** The web view tells the names only to a page that has captured something. */
async function enumerateWithLabels(): Promise<MediaDeviceInfo[]> {
  const devices = mediaDevices()!;
  const all = await devices.enumerateDevices();
  if (all.every(({ kind, label }) => label || kind !== 'audiooutput')) return all;
  const stream = await devices.getUserMedia({ audio: true }).catch(() => null);
  stream?.getTracks().forEach((track) => track.stop());
  return devices.enumerateDevices();
}

export async function webViewDevices(): Promise<Devices> {
  const all = await enumerateWithLabels();
  const ofKind = (kind: MediaDeviceKind) =>
    all
      .filter((device) => device.kind === kind)
      .map(({ deviceId: id, label: name }, index) => ({ id, name, isDefault: id === 'default' || index === 0 }));
  return { input: ofKind('audioinput'), output: ofKind('audiooutput') };
}

/** The web view is asked only when the voice engine knows no device at all. */
export async function listDevices(): Promise<Devices> {
  let found = await nativeDevices().catch(() => NO_DEVICES);
  if (found.input.length + found.output.length === 0) found = await webViewDevices().catch(() => NO_DEVICES);
  return { input: named('input', found.input), output: named('output', found.output) };
}

export function namesMatch(one: string, other: string): boolean {
  const [a, b] = [one, other].map((name) => name.trim().toLowerCase().replace(/\s+/g, ' '));
  return a !== '' && b !== '' && (a.includes(b) || b.includes(a));
}

/**
 * The listed device that a stored choice means: ids change when a device is plugged in elsewhere. One that is unplugged
 * stays the choice, and is used again when it is back.
 */
export function resolveDevice(devices: AudioDevice[], chosen: DeviceSelection): DeviceSelection {
  if (isSystemDefaultDeviceId(chosen.id)) return SYSTEM_DEFAULT;
  const withName = (name: string) =>
    name.trim() ? devices.find((device) => namesMatch(device.name, name) || device.id.includes(name)) : undefined;
  const { id, name } =
    devices.find((device) => device.id === chosen.id) ??
    withName(chosen.name) ??
    withName(nameInId(chosen.id)) ??
    chosen;
  return { id, name };
}

export async function chooseDevice(direction: Direction, device: DeviceSelection): Promise<void> {
  storeDevice(direction, device);
  await orvaneInvoke(direction === 'input' ? 'voice:set-input-device' : 'voice:set-output-device', device);
}

function capture(deviceId?: string): Promise<MediaStream> {
  const audio = {
    autoGainControl: false,
    echoCancellation: false,
    noiseSuppression: false,
    ...(deviceId && { deviceId: { exact: deviceId } }),
  };
  const devices = mediaDevices()!;
  return devices.getUserMedia({ audio }).catch((error) => {
    // Without a microphone the web view speaks of an "invalid constraint".
    throw ['OverconstrainedError', 'NotFoundError'].includes(error?.name)
      ? new Error(t('echoTest.noMicrophone'))
      : error;
  });
}

/** The chosen microphone in the web view, unprocessed. The caller stops its tracks. */
export async function openMicrophone({ id, name }: DeviceSelection): Promise<MediaStream> {
  // Until one is open, the web view lists a single microphone without a name.
  const standard = await capture();
  if (isSystemDefaultDeviceId(id)) return standard;
  const all = await mediaDevices()!
    .enumerateDevices()
    .catch(() => []);
  const inputs = all.filter(({ kind }) => kind === 'audioinput');
  const match = inputs.find(({ deviceId }) => deviceId === id) ?? inputs.find(({ label }) => namesMatch(label, name));
  if (!match) return standard;
  standard.getTracks().forEach((track) => track.stop());
  return capture(match.deviceId);
}
