// How loud the sound of shared screens is. Voices are played anyway, and must not be heard twice.
import { useEffect, useReducer } from 'react';
import { useMainStore } from '../../store';
import { type RemoteSound, rtc } from '../rtc-client';
import { personKey } from './broadcasts';
import { useWatching } from './watching';

/** 0 to 1. What may be anybody's is silent while any shared screen is muted. */
function volumeOf(
  { role, clientId }: Pick<RemoteSound, 'role' | 'clientId'>,
  { watched, muted, volumes }: Pick<ReturnType<typeof useWatching.getState>, 'watched' | 'muted' | 'volumes'>,
): number {
  const watchedScreens = Object.values(watched).filter(({ broadcast }) => broadcast.type === 1);
  if (role === 'unknown') return watchedScreens.some(({ broadcast }) => muted[broadcast.clientId]) ? 0 : 1;
  const isWatched = watchedScreens.some(({ broadcast }) => broadcast.clientId === clientId);
  return role === 'share' && isWatched && !muted[clientId!] ? (volumes[personKey(clientId!)] ?? 1) : 0;
}

export function useSounds(): RemoteSound[] {
  const [, look] = useReducer((count: number) => count + 1, 0);
  useEffect(() => rtc.onSounds(look), []);
  return rtc.remoteSounds();
}

export function ShareSound() {
  const watching = useWatching();
  const deafened = useMainStore((state) => state.voiceState.deafened);
  const sounds = useSounds();
  const isSilent = deafened || Object.keys(watching.watched).length === 0;
  useEffect(() => {
    for (const sound of sounds) sound.setVolume(isSilent ? 0 : volumeOf(sound, watching));
  });
  return null;
}
