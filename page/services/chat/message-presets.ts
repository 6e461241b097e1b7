// Messages kept for going away, kicking and banning.
import { newId } from '../../lib/numbers';
import { asList, asRecord, asText, cachedJson, readJson, useStored, writeJson } from '../../lib/settings';

export type PresetCategory = 'away' | 'kick' | 'ban';
export interface Preset {
  id: string;
  message: string;
}

export const AWAY_MESSAGE_KEY = 'orvane.client.awayMessage';
const KEY = 'orvane.client.messagePresets';
/** Earlier versions kept, and still read, the away list alone. */
const AWAY_KEY = 'orvane.client.awayPresets';
const ID_PREFIXES = { away: 'ap', kick: 'kp', ban: 'bp' };

const tidy = (message: string) => message.trim().slice(0, 255);

function normalize(category: PresetCategory, stored: unknown): Preset[] {
  return asList(stored)
    .map(asRecord)
    .map(({ id, message }) => ({ id: asText(id) || newId(ID_PREFIXES[category]), message: tidy(asText(message)) }))
    .filter(({ message }) => message)
    .slice(0, 50);
}

const readStored = cachedJson(KEY, (stored) => {
  const { away, kick, ban } = asRecord(stored);
  return stored ? { away: normalize('away', away), kick: normalize('kick', kick), ban: normalize('ban', ban) } : null;
});
const readOlder = cachedJson(AWAY_KEY, (stored) => ({ away: normalize('away', stored), kick: [], ban: [] }));
const readAll = (): Record<PresetCategory, Preset[]> => readStored() ?? readOlder();

function writePresets(category: PresetCategory, presets: Preset[]): Preset[] {
  const all = { ...readAll(), [category]: normalize(category, presets) };
  writeJson(AWAY_KEY, all.away);
  writeJson(KEY, all, 'orvane:message-presets-changed');
  return all[category];
}

export function readPresets(category: PresetCategory): Preset[] {
  if (!readJson(KEY) && readOlder().away.length > 0) writePresets('away', readOlder().away);
  return readAll()[category];
}

export const usePresets = (category: PresetCategory) => useStored(KEY, () => readAll()[category]);

function isUsable(message: string, others: Preset[]): boolean {
  return tidy(message) !== '' && others.every((other) => other.message.toLowerCase() !== tidy(message).toLowerCase());
}

export function addPreset(category: PresetCategory, message: string): Preset[] {
  const presets = readPresets(category);
  return isUsable(message, presets) ? writePresets(category, [...presets, { id: '', message }]) : presets;
}

export function editPreset(category: PresetCategory, id: string, message: string): Preset[] {
  const presets = readPresets(category);
  const others = presets.filter((preset) => preset.id !== id);
  if (!isUsable(message, others)) return presets;
  return writePresets(
    category,
    presets.map((preset) => (preset.id === id ? { id, message } : preset)),
  );
}

export function removePreset(category: PresetCategory, id: string): Preset[] {
  return writePresets(
    category,
    readPresets(category).filter((preset) => preset.id !== id),
  );
}
