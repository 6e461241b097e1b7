import type { ConnectionTabInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { mainStore, useMainStore } from '../../store';
import { statusTextOf } from '../../store/connection';
import { pushError } from '../../store/event-log';
import { type Tab, Tabs } from '../../ui';

export function ConnectionTabs() {
  const { t } = useI18n();
  const connections = useMainStore((state) => state.connections);
  const activeId = useMainStore((state) => state.activeConnectionId);
  if (connections.length < 2) return null;

  function tabOf({ id, state, ...tab }: ConnectionTabInfo): Tab {
    const label = tab.label || tab.address || t('connect.tabFallback');
    return {
      id,
      title: state === 'connected' ? label : `${label} – ${statusTextOf(state)}`,
      className: 'connection-tab',
      label: (
        <>
          <span className={`state-dot ${state}`} />
          <span className="yorn-ellipsis" dir="auto">
            {label}
          </span>
          {state !== 'connected' && <span className="yorn-screen-reader-only">{statusTextOf(state)}</span>}
        </>
      ),
      close: {
        label: t('tabs.disconnectAria', { label }),
        title: t('tabs.disconnectTitle'),
        run: () => void mainStore().disconnect(id).catch(pushError),
        costly: true,
      },
    };
  }

  return (
    <Tabs
      className="connection-tabs"
      label={t('context.view.serverTabs')}
      tabs={connections.map(tabOf)}
      value={activeId}
      onChange={(id) => mainStore().setActiveConnection(id).catch(pushError)}
    />
  );
}
