// Opens what the user chose to broadcast.
import type { Visit } from '../../contract';
import { capture } from '../peer/captures';
import { hideBackground } from './background/background';
import { loadImage } from './background/image';
import type { Background } from './preferences';
import { CAMERA_BPS, effectivePreset, type Preset, type Quality, qualityOf } from './quality';

export type Choice =
  | { slot: 'screen'; preset: Preset; withSound: boolean }
  /** The others get the very picture that the user has seen. */
  | { slot: 'camera'; share: Share };

export interface Share {
  stream: MediaStream;
  /** Ends the capture and what it needed. */
  end(): void;
  frameRate: number;
  hint?: Quality['hint'];
  targetBps: number;
  /** From then on a broadcast ends it. */
  isChosen?: true;
  /** 0 until the server was asked, and until it granted something. */
  requestedBps: number;
  grantedBps: number;
}

export async function openScreen(preset: Preset, limit: number, at: Visit, signal: AbortSignal): Promise<Share> {
  const { width, height, frameRate, hint, target } = qualityOf(effectivePreset(preset, limit), limit);
  const wanted = { picture: { width, height, frameRate }, preview: { width: 480, height: 270, frameRate: 5 } };
  const stream = await capture(wanted, at, signal);
  return {
    stream,
    end: () => stream.getVideoTracks()[0].stop(),
    frameRate,
    hint,
    targetBps: target * 1000,
    requestedBps: 0,
    grantedBps: 0,
  };
}

const SENT = { width: 1280, height: 720, frameRate: 30 };
const SHOWN = { width: 480, height: 270, frameRate: 15 };
/** Which the page paints anew, with another background. */
const PAINTED = { width: 960, height: 540, frameRate: 30 };

export async function openCamera(
  camera: string,
  background: Background,
  image: string,
  at: Visit,
  signal: AbortSignal,
): Promise<Share> {
  const isHidden = background === 'blur' || (background === 'image' && image !== '');
  const backdrop = background === 'image' && isHidden ? await loadImage(image) : undefined;
  const raw = await capture({ camera, picture: SENT, preview: isHidden ? PAINTED : SHOWN }, at, signal);
  const close = () => raw.getVideoTracks()[0].stop();
  signal.addEventListener('abort', close);
  const effect = isHidden
    ? await hideBackground(raw, backdrop).catch((error) => {
        close();
        throw error;
      })
    : undefined;
  signal.removeEventListener('abort', close);
  return {
    stream: effect?.stream ?? raw,
    end() {
      effect?.stop();
      close();
    },
    frameRate: 30,
    targetBps: CAMERA_BPS,
    requestedBps: 0,
    grantedBps: 0,
  };
}
