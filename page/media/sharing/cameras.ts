// What the user reads when a camera can't be had.
import { errorText } from '../../bridge/errors';
import { t } from '../../i18n';

export function cameraErrorText(error: unknown): string {
  const { name, message = '' } = (error ?? {}) as Partial<Error>;
  if (name === 'NotAllowedError') return t('screenShare.error.cameraDenied');
  // A capture's own words are for the log.
  if (name === 'NotReadableError')
    return t(`screenShare.error.${/busy/i.test(message) ? 'cameraBusy' : 'cameraFailed'}`);
  return errorText(error) || t('screenShare.error.cameraFailed');
}
