import { t } from '../../i18n';
import { Notice } from '../../ui';
import { useServerOfView } from '../../window/connection';

/** Why nothing can be sent from a window that has stayed for what is written there. */
export function ServerLost() {
  const { isLost, server } = useServerOfView();
  return isLost && <Notice kind="warn">{t('window.serverLeft', { server })}</Notice>;
}
