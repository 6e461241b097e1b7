import type { ConnectionTabInfo } from '../../contract';
import { useI18n } from '../../i18n';
import { isPrivateChatId } from '../../services/chat/chat-ids';
import { mainStore, useMainStore } from '../../store';
import { statusTextOf } from '../../store/connection';
import { pushError } from '../../store/event-log';
import { microphoneTab } from '../../store/voice';
import { classes, OneLine, type Tab, Tabs } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';

export function ConnectionTabs() {
  const { t } = useI18n();
  const connections = useMainStore((state) => state.connections);
  const activeId = useMainStore((state) => state.activeConnectionId);
  const chats = useMainStore((state) => state.chatByConnection);
  // While the user whispers, nobody else hears them.
  const hearing = useMainStore((state) => (state.voiceState.whisperHeld ? undefined : microphoneTab(state)));
  const isTalking = useMainStore((state) => state.voiceState.talking);
  if (connections.length < 2) return null;

  function tabOf(tab: ConnectionTabInfo): Tab {
    const { id, state } = tab;
    const label = tab.label || t('connect.tabFallback');
    const unread = id !== activeId && chats[id]?.unreadChatTabs.some(isPrivateChatId);
    return {
      id,
      title: state === 'connected' ? label : `${label} – ${statusTextOf(state)}`,
      className: classes('connection-tab', unread && 'unread'),
      label: (
        <>
          <span className={`state-dot ${state}`} />
          <OneLine>{label}</OneLine>
          {tab === hearing && (
            <SpriteIcon
              id="client-activate_microphone"
              className={classes('tab-microphone', isTalking && tab.microphone === 'on' && 'is-heard')}
              title={t('tabs.microphone')}
            />
          )}
          {state !== 'connected' && <span className="yorn-screen-reader-only">{statusTextOf(state)}</span>}
          {unread && <span className="yorn-screen-reader-only">{t('chat.unread')}</span>}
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
