// How sharp, how often and how much is sent.

export const PRESETS = ['text', 'standard', 'smooth'] as const;
export type Preset = (typeof PRESETS)[number];

export interface Quality {
  width: number;
  height: number;
  frameRate: number;
  hint: 'detail' | 'motion';
  /** In kbit/s. */
  target: number;
  least: number;
}

export const CAMERA_BPS = 1_200_000;
/** While the screen is shared too. */
export const CAMERA_BESIDE_SCREEN_BPS = 600_000;

/** Assumed when the server states no limit. */
const VIDEO_BITRATE_UNKNOWN_LIMIT_KBPS = 2500;

/** The server's limit in kbit/s, which it may not have told. */
export function limitOf(maxKbps: number | null | undefined): number {
  if (maxKbps == null) return VIDEO_BITRATE_UNKNOWN_LIMIT_KBPS;
  return maxKbps < 0 ? Infinity : maxKbps;
}

export function qualityOf(preset: Preset, limit: number): Quality {
  const target = Math.min(limit, 4000);
  if (preset === 'text') return { width: 2560, height: 1440, frameRate: 15, hint: 'detail', target: 2500, least: 2500 };
  if (preset === 'standard') return { width: 1920, height: 1080, frameRate: 30, hint: 'detail', target, least: 1500 };
  if (limit < 6000) return { width: 1280, height: 720, frameRate: 60, hint: 'motion', target, least: 0 };
  return { width: 1920, height: 1080, frameRate: 60, hint: 'motion', target: 6000, least: 0 };
}

export function isAllowed(preset: Preset, limit: number): boolean {
  const { target, least } = qualityOf(preset, limit);
  return target > 0 && target <= limit && limit >= least;
}

/** The chosen preset, or what the server allows in its place. */
export function effectivePreset(chosen: Preset, limit: number): Preset {
  return [chosen, 'standard' as const, 'text' as const, 'smooth' as const].find((p) => isAllowed(p, limit)) ?? chosen;
}

/** What is asked of the server for screen and camera together. */
export function combinedRequest(screenBps: number, limit: number): number {
  return Math.floor(Math.min(limit * 1000, screenBps + CAMERA_BPS));
}

export function divide(grantedBps: number): { camera: number; screen: number } {
  const camera = Math.min(CAMERA_BESIDE_SCREEN_BPS, Math.floor(grantedBps / 3));
  return { camera, screen: grantedBps - camera };
}
