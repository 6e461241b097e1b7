// Opens what the user chose to broadcast.
import type { Visit } from '../../contract';
import { captureScreen } from '../peer/screen-capture';
import { hideBackground } from './background/background';
import { loadImage } from './background/image';
import { closeCamera, listCameras, openCamera } from './cameras';
import type { Background } from './preferences';
import { CAMERA_BPS, effectivePreset, type Preset, type Quality, qualityOf } from './quality';

export type Choice =
  | { slot: 'screen'; preset: Preset; withSound: boolean }
  | { slot: 'camera'; camera: string; background: Background; image: string };

export interface Share {
  stream: MediaStream;
  /** Ends the capture and what it needed. */
  end(): void;
  frameRate: number;
  hint?: Quality['hint'];
  targetBps: number;
  /** 0 until the server was asked, and until it granted something. */
  requestedBps: number;
  grantedBps: number;
}

export async function openScreen(preset: Preset, limit: number, at: Visit, signal: AbortSignal): Promise<Share> {
  const { width, height, frameRate, hint, target } = qualityOf(effectivePreset(preset, limit), limit);
  const stream = await captureScreen({ width, height, frameRate }, at, signal);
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

export async function openCameraShare({ camera, background, image }: Choice & { slot: 'camera' }): Promise<Share> {
  const isHidden = background === 'blur' || (background === 'image' && image !== '');
  const backdrop = isHidden && background === 'image' ? await loadImage(image) : undefined;
  const wanted = {
    width: { ideal: isHidden ? 960 : 1280, max: 1280 },
    height: { ideal: isHidden ? 540 : 720, max: 720 },
    frameRate: { ideal: 30, max: 30 },
  };
  const others = (await listCameras()).map(({ id }) => id);
  const { stream: raw } = await openCamera(camera, wanted, others);
  const effect = isHidden
    ? await hideBackground(raw, backdrop).catch((error) => {
        closeCamera(raw);
        throw error;
      })
    : undefined;
  const sent = effect?.stream.getVideoTracks()[0];
  if (sent) raw.getVideoTracks()[0].addEventListener('ended', () => sent.dispatchEvent(new Event('ended')));
  return {
    stream: effect?.stream ?? raw,
    end: effect?.stop ?? (() => closeCamera(raw)),
    frameRate: 30,
    targetBps: CAMERA_BPS,
    requestedBps: 0,
    grantedBps: 0,
  };
}
