import { useI18n } from '../../i18n';
import { Notice } from '../../ui';
import { useWindowConnection } from '../../window/connection';

/** Why nothing can be sent from a window that has stayed for what is written there. */
export function ServerLost() {
  const { t } = useI18n();
  const { isLost, label, server } = useWindowConnection();
  return isLost && <Notice kind="warn">{t('window.serverLeft', { server: label || server })}</Notice>;
}
