import { clamp } from '../../lib/numbers';

/** The level meter's scale, 0 to 100, for a linear amplitude. It is empty below about -52 dB. */
export function levelOf(amplitude: number): number {
  return amplitude > 0 ? clamp(100 + 1.92 * 20 * Math.log10(amplitude), 0, 100) : 0;
}

/** Earlier versions stored the threshold as a linear amplitude. */
export function thresholdOf(stored: number): number {
  return stored > 0 && stored < 1 ? Math.round(levelOf(stored)) : clamp(stored, 0, 100);
}
