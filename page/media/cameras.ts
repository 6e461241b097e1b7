// Opening a camera: another one when the chosen one is busy or gone, and one sentence when none opens.
import { t } from '../i18n';
import { errorText } from '../bridge/errors';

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

/** Their names are known only once one of them was opened. */
export async function listCameras(): Promise<Camera[]> {
  const devices = (await navigator.mediaDevices?.enumerateDevices()) ?? [];
  return devices
    .filter(({ kind, deviceId }) => kind === 'videoinput' && deviceId)
    .map(({ deviceId: id, label }, index) => ({
      id,
      label: label || t('screenShare.cameraFallback', { index: index + 1 }),
    }));
}

async function openOne(id: string, wanted: MediaTrackConstraints): Promise<MediaStream> {
  if (!navigator.mediaDevices) throw new DOMException('', 'NotFoundError');
  const open = (deviceId?: ConstrainDOMString) =>
    navigator.mediaDevices.getUserMedia({ video: { ...wanted, ...(deviceId && { deviceId }) } });
  if (!id) return open();
  return open({ exact: id }).catch((error) => {
    if (!isBusyOrMissing(error)) throw error;
    return open({ ideal: id });
  });
}

/** The chosen camera, or else the first of the others that opens. "" is the default one. */
export async function openCamera(
  chosen: string,
  wanted: MediaTrackConstraints,
  others: readonly string[] = [],
): Promise<OpenedCamera> {
  let failure: unknown;
  for (const id of [chosen, ...others.filter((other) => other !== chosen)]) {
    try {
      const stream = await openOne(id, wanted);
      return { stream, id: stream.getVideoTracks()[0]?.getSettings().deviceId ?? id };
    } catch (error) {
      if (!isBusyOrMissing(error)) throw error;
      console.warn(`[camera] ${id || 'default'} unavailable (${nameOf(error)}) — trying the next camera`);
      failure ??= error;
    }
  }
  throw failure;
}

export function stopStream(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}
