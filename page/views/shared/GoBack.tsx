import type { ConnectionTabInfo } from '../../contract';
import { t } from '../../i18n';
import { mainStore } from '../../store';
import { Button, onFirstClick } from '../../ui';

/** For whom a server doesn't let in: to the one that they left for it. */
export function GoBack({ tab }: { tab?: ConnectionTabInfo }) {
  const { goBack, pushError } = mainStore();
  const server = tab?.serverBefore;
  if (!server) return null;
  return (
    <Button onClick={onFirstClick(() => void goBack(tab).catch(pushError))}>
      <span className="yorn-ellipsis">{t('disconnectNotice.backTo', { server })}</span>
    </Button>
  );
}
