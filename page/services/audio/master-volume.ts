import { orvaneInvoke } from '../../bridge';
import { clamp } from '../../lib/numbers';
import { orderedSender } from '../../lib/ordered-sender';
import { useStoredNumber, writeSetting } from '../../lib/settings';

const MASTER_VOLUME_KEY = 'orvane.settings.audio.masterVolume';
const DEFAULT = 70;

const inRange = (volume: number) => clamp(Math.round(volume), 0, 100);
const send = orderedSender((volume: number) => orvaneInvoke('voice:set-master-volume', volume));

export const useMasterVolume = () => inRange(useStoredNumber(MASTER_VOLUME_KEY, DEFAULT));

/** Stores it, which moves every slider in every window, and tells the voice engine. */
export function setMasterVolume(volume: number): void {
  writeSetting(MASTER_VOLUME_KEY, inRange(volume), 'dvk2:master-volume');
  send(inRange(volume)).catch((error) => console.warn('[audio] master volume', error));
}
