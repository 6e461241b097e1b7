// Sound that the page plays itself follows the voice engine's output device. The web view has names and ids of its own
// for the devices (its "sinks"), so the two are matched by name.
import { type DeviceSelection, isSystemDefaultDeviceId } from '../../contract/audio-devices';
import { followSetting, readText } from '../../lib/settings';
import {
  type AudioDevice,
  isNativeDeviceId,
  nameInId,
  namesMatch,
  nativeDevices,
  NO_DEVICES,
  webViewDevices,
} from './devices';
import { SINK_KEY, storedDevice } from './preferences';

const KEPT_MS = 30_000;
const GENERIC_WORDS =
  'lautsprecher speakers speaker headphones headphone headset kopfhörer audio output default communications generic'.split(
    ' ',
  );

let found: { pair: string; sink: string; at: number } | undefined;
followSetting(SINK_KEY, () => readText(SINK_KEY) === null && (found = undefined));

const wordsOf = (name: string) =>
  name
    .toLowerCase()
    .split(/[^\p{L}\p{N}+#]+/u)
    .filter((word) => word.length > 2 && !GENERIC_WORDS.includes(word));

/** The share of the name's words that the label has. */
function overlap(name: string, label: string): number {
  const [wanted, given] = [wordsOf(name), wordsOf(label)];
  const has = (word: string) => given.some((other) => other.includes(word) || word.includes(other));
  return wanted.length && wanted.filter(has).length / wanted.length;
}

function sinkNamed(names: string[], sinks: AudioDevice[]): AudioDevice | undefined {
  const pairs = names.flatMap((name) => sinks.map((sink) => ({ name, sink, score: overlap(name, sink.name) })));
  const best = pairs.toSorted((a, b) => b.score - a.score).find(({ score }) => score >= 0.5);
  return (pairs.find(({ name, sink }) => namesMatch(name, sink.name)) ?? best)?.sink;
}

async function searchSink({ id, name }: DeviceSelection): Promise<string> {
  const native = isNativeDeviceId(id) ? await nativeDevices().catch(() => NO_DEVICES) : NO_DEVICES;
  const inEngine = native.output.find((device) => device.id === id);
  const { output: sinks } = await webViewDevices().catch(() => NO_DEVICES);
  const names = [name || inEngine?.name || nameInId(id), inEngine?.name ?? '']
    .flatMap((whole) => [whole, whole.replace(/\s*\([^()]*\)\s*$/, '')])
    .filter(Boolean);
  const isDefault = isSystemDefaultDeviceId(id);
  const ids = [...(isDefault ? [] : [id]), ...(isDefault || inEngine?.isDefault ? ['default', 'communications'] : [])];
  return sinkNamed(names, sinks)?.id ?? ids.find((wanted) => sinks.some((sink) => sink.id === wanted)) ?? '';
}

/** "" when the web view has no such output. */
export async function findSink(device = storedDevice('output')): Promise<string> {
  const pair = JSON.stringify([device.id, device.name]);
  if (found?.pair !== pair || performance.now() - found.at >= KEPT_MS)
    found = { pair, sink: await searchSink(device), at: performance.now() };
  return found.sink;
}
