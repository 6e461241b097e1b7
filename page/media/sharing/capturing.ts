// Opens what the user chose to broadcast.
import type { Visit } from '../../contract';
import { type Capture, capture, type ScreenWay } from '../peer/captures';
import { hideBackground } from './background/background';
import { loadImage } from './background/image';
import type { Background } from './preferences';
import { CAMERA_BPS, effectivePreset, type Preset, type Quality, qualityOf } from './quality';

export interface ScreenChoice {
  slot: 'screen';
  way: ScreenWay;
  preset: Preset;
  withSound: boolean;
}

export type Choice =
  | ScreenChoice
  /** The others get the very picture that the user has seen. */
  | { slot: 'camera'; share: Share };

export interface Share {
  capture: Capture;
  frameRate: number;
  hint?: Quality['hint'];
  targetBps: number;
  /** From then on a broadcast ends it. */
  isChosen?: true;
  /** 0 until the server was asked, and until it granted something. */
  requestedBps: number;
  grantedBps: number;
}

export async function openScreen(
  { way, preset }: ScreenChoice,
  limit: number,
  at: Visit,
  signal: AbortSignal,
): Promise<Share> {
  const { width, height, frameRate, hint, target } = qualityOf(effectivePreset(preset, limit), limit);
  const wanted = {
    screen: way,
    picture: { width, height, frameRate },
    preview: { width: 480, height: 270, frameRate: 5 },
  };
  const own = await capture(wanted, at, signal);
  return { capture: own, frameRate, hint, targetBps: target * 1000, requestedBps: 0, grantedBps: 0 };
}

export async function openCamera(
  camera: string,
  background: Background,
  image: string,
  at: Visit,
  signal: AbortSignal,
): Promise<Share> {
  const isReplaced = background === 'image' && image !== '';
  const backdrop = isReplaced ? await loadImage(image) : undefined;
  const cover = isReplaced || background === 'blur' ? hideBackground(backdrop) : undefined;
  const picture = { width: 1280, height: 720, frameRate: 30 };
  const preview = { width: 480, height: 270, frameRate: 15 };
  const own = await capture({ camera, picture, preview }, at, signal, cover);
  return { capture: own, frameRate: 30, targetBps: CAMERA_BPS, requestedBps: 0, grantedBps: 0 };
}
