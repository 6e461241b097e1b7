// Opening a camera: another one when the chosen one is busy or gone, and one sentence when none opens.
import { t } from '../../i18n';
import { errorText } from '../../bridge/errors';
import { endTrack } from '../end-track';
import { deferred } from '../../lib/deferred';
import { mediaDevices } from '../../lib/media-devices';

export interface Camera {
  id: string;
  label: string;
}

interface OpenedCamera {
  stream: MediaStream;
  id: string;
}

const DENIED = ['NotAllowedError', 'PermissionDeniedError'];
const MISSING = ['NotFoundError', 'DevicesNotFoundError'];
const BUSY = ['NotReadableError', 'TrackStartError', 'AbortError'];
const UNFIT = ['OverconstrainedError', 'ConstraintNotSatisfiedError'];

/** PipeWire takes the memory of its pictures back at once; the web view crashes when it still paints one of them. */
const LAST_PICTURE_MS = 300;
/** One camera is open at a time, and whoever comes next waits for the end of the one before. */
let free: Promise<void> = Promise.resolve();
const releases = new WeakMap<MediaStream, () => void>();

const nameOf = (error: unknown) => (error as Partial<Error> | null)?.name ?? '';

/** Another camera may do. */
export const isBusyOrMissing = (error: unknown) => [...MISSING, ...BUSY, ...UNFIT].includes(nameOf(error));

export function cameraErrorText(error: unknown): string {
  const name = nameOf(error);
  if (DENIED.includes(name)) return t('screenShare.error.cameraDenied');
  if (MISSING.includes(name)) return t('screenShare.error.noCamera');
  if (BUSY.includes(name)) return t('screenShare.error.cameraBusy');
  return (!UNFIT.includes(name) && errorText(error)) || t('screenShare.error.cameraFailed');
}

/**
 * Their names are known only once one of them was opened. Waits while one is open: the web view would begin to watch for
 * devices anew, and find none any more once that camera is closed.
 */
export async function listCameras(): Promise<Camera[]> {
  await free;
  const look = async () => (await mediaDevices()?.enumerateDevices()) ?? [];
  let devices = await look();
  if (window.yornForgetLostDevices?.()) devices = await look();
  return devices
    .filter(({ kind, deviceId }) => kind === 'videoinput' && deviceId)
    .map(({ deviceId: id, label }, index) => ({
      id,
      label: label || t('screenShare.cameraFallback', { index: index + 1 }),
    }));
}

async function openOne(id: string, wanted: MediaTrackConstraints): Promise<MediaStream> {
  const devices = mediaDevices();
  if (!devices) throw new DOMException('', 'NotFoundError');
  const open = (deviceId?: ConstrainDOMString) =>
    devices.getUserMedia({ video: { ...wanted, ...(deviceId && { deviceId }) } });
  if (!id) return open();
  return open({ exact: id }).catch((error) => {
    if (!isBusyOrMissing(error)) throw error;
    return open({ ideal: id });
  });
}

async function openFirst(ids: readonly string[], wanted: MediaTrackConstraints): Promise<OpenedCamera> {
  let failure: unknown;
  for (const id of ids) {
    try {
      const stream = await openOne(id, wanted);
      return { stream, id: stream.getVideoTracks()[0]?.getSettings().deviceId ?? id };
    } catch (error) {
      if (!isBusyOrMissing(error)) throw error;
      console.warn(`[camera] ${id || 'default'} unavailable (${nameOf(error)}) — trying the next camera`);
      failure ??= error;
    }
  }
  // Without any camera the web view complains about the size that was asked for.
  const devices = (await mediaDevices()?.enumerateDevices()) ?? [];
  throw devices.some(({ kind }) => kind === 'videoinput') ? failure : new DOMException('', 'NotFoundError');
}

/** The chosen camera, or else the first of the others that opens. "" is the default one. */
export async function openCamera(
  chosen: string,
  wanted: MediaTrackConstraints,
  others: readonly string[] = [],
): Promise<OpenedCamera> {
  const [before, end] = [free, deferred()];
  free = end.promise;
  await before;
  try {
    const opened = await openFirst([chosen, ...others.filter((other) => other !== chosen)], wanted);
    releases.set(opened.stream, end.resolve);
    return opened;
  } catch (error) {
    end.resolve();
    throw error;
  }
}

/** No more pictures come at once; the camera itself is let go of a little later. */
export function closeCamera(camera: MediaStream): void {
  for (const track of camera.getTracks()) track.enabled = false;
  setTimeout(() => {
    camera.getTracks().forEach(endTrack);
    releases.get(camera)?.();
  }, LAST_PICTURE_MS);
}
