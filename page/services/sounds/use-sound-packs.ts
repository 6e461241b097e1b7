import { useEffect, useReducer } from 'react';
import { followSetting } from '../../lib/settings';
import {
  ACTIVE_PACK_KEY,
  CHOSEN_AT_KEY,
  getSelectedSoundPackId,
  hydrateActiveSoundPack,
  listSoundPacks,
  refreshImportedSoundPacks,
} from './packs';

/** All packs and the chosen one, as they are now in every window. */
export function useSoundPacks() {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    const refresh = () => void refreshImportedSoundPacks();
    void hydrateActiveSoundPack().then(refresh);
    const events = ['orvane-soundpack-changed', 'orvane-soundpack-list-changed'];
    events.forEach((event) => window.addEventListener(event, redraw));
    const stop = followSetting([ACTIVE_PACK_KEY, CHOSEN_AT_KEY], refresh);
    return () => {
      events.forEach((event) => window.removeEventListener(event, redraw));
      stop();
    };
  }, []);

  const packs = listSoundPacks();
  const selected = getSelectedSoundPackId();
  return { packs, selected, active: packs.find((pack) => pack.id === selected) };
}
