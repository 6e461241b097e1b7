// Event sounds: the page chooses the file, the voice engine plays it.
import { useEffect } from 'react';
import { orvaneInvoke, orvaneOn } from '../bridge';
import { clamp } from '../lib/numbers';
import { followSetting, readNumber } from '../lib/settings';
import { DEFAULT_PACK, type SoundPackInfo } from '../services/sounds/built-in';
import {
  ACTIVE_PACK_KEY,
  activePack,
  announceActivePack,
  CHOSEN_AT_KEY,
  hydrateActiveSoundPack,
  lookForNewSounds,
  refreshImportedSoundPacks,
  rememberActivePack,
} from '../services/sounds/packs';
import { get, isOfActiveConnection, subscribe } from './access';
import { microphoneTab } from './voice';

export { type SoundPackInfo, SOUNDPACKS } from '../services/sounds/built-in';
export * from '../services/sounds/packs';

export const SOUND_VOLUME_KEY = 'orvane.settings.audio.soundpackVolume';
export const DEFAULT_SOUND_VOLUME = 21;

const HEARD_WHILE_DEAFENED = ['sound.test', 'sound.muted', 'sound.activated'];
const ALIASES: Record<string, string | undefined> = {
  'file.download.finished': 'message.received',
  'file.upload.finished': 'message.sent',
  'whisper.received': 'message.received',
};

const fileFor = (key: string, { files }: SoundPackInfo) => files[key] ?? files[ALIASES[key] ?? key];

export async function playSound(key: string): Promise<void> {
  let chosen = await activePack();
  if (chosen.source === 'imported' && !fileFor(key, chosen)) {
    await lookForNewSounds();
    chosen = await activePack();
  }
  const pack = key === 'message.received' && !chosen.files[key] ? DEFAULT_PACK : chosen;
  const file = fileFor(key, pack);
  if (!file) return console.warn(`[soundpack:${pack.id}] missing mapping for "${key}"`);
  const volume = clamp(readNumber(SOUND_VOLUME_KEY, DEFAULT_SOUND_VOLUME) / 100, 0, 1);
  if (volume === 0 || (get().voiceState.deafened && !HEARD_WHILE_DEAFENED.includes(key))) return;
  await orvaneInvoke('voice:play-local-sound', { packId: pack.id, file, volume }).catch(async (error) => {
    console.warn('[soundpack] native playback failed', error);
    // The user may have removed the pack's folder, and another pack takes its place.
    await lookForNewSounds();
    if ((await activePack()).id !== chosen.id) await playSound(key);
  });
}

function followConnectionState(): () => void {
  return subscribe((now, before) => {
    const state = now.connectionState;
    // Switching to another tab changes the state too, but nothing has happened to any connection.
    const switched = before.activeConnectionId !== null && now.activeConnectionId !== before.activeConnectionId;
    if (state === before.connectionState || switched) return;
    if (state === 'connected') void playSound('connection.connected');
    if (state === 'error' && before.connectionState !== 'connected') void playSound('connection.refused');
  });
}

function startSounds(): () => void {
  void hydrateActiveSoundPack();
  const stops = [
    // A pack that was downloaded anew keeps its id.
    followSetting([ACTIVE_PACK_KEY, CHOSEN_AT_KEY], () => void refreshImportedSoundPacks().then(announceActivePack)),
    orvaneOn('soundpack:on-active-changed', (active) => active?.id && rememberActivePack(active.id)),
    orvaneOn('connection:on-sound-event', (event) => {
      // Who comes, or where one is moved, matters also where one is only heard.
      const isHeardThere = event.connectionId === microphoneTab(get())?.id;
      if (isOfActiveConnection(event) || isHeardThere) void playSound(event.key);
    }),
    followConnectionState(),
  ];
  return () => stops.forEach((stop) => stop());
}

/** Mounted once, in the main window. */
export function SoundPack(): null {
  useEffect(startSounds, []);
  return null;
}
