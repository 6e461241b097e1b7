import './bot-dialogs.css';
import { useState } from 'react';
import { t } from '../../i18n';
import { BOT_CHANGED } from '../../store/told';
import { EmptyState, Tabs, WindowLayout } from '../../ui';
import { useDialogParams } from '../../window/dialogs';
import { tell } from '../../window/tell';
import { useEscapeClosesWindow } from '../../window/use-window';
import { PermissionPane } from './PermissionPane';
import { PlaylistsTab } from './PlaylistsTab';
import { SettingsTab } from './SettingsTab';

const TABS = ['settings', 'permissions', 'playlists'] as const;

export default function ManageWindow() {
  const { botId, botDatabaseId } = useDialogParams('bot-manage');
  const [tab, setTab] = useState<(typeof TABS)[number]>('settings');
  useEscapeClosesWindow();

  if (!botId) return <EmptyState>{t('musicBot.noBot')}</EmptyState>;
  return (
    <WindowLayout
      header={
        <Tabs
          label={t('musicBot.manageTitle')}
          tabs={TABS.map((id) => ({ id, label: t(`musicBot.${id}Tab`) }))}
          value={tab}
          onChange={(id) => setTab(id as typeof tab)}
        />
      }
    >
      {tab === 'settings' && <SettingsTab key={botDatabaseId ?? botId} botId={botId} botDatabaseId={botDatabaseId} />}
      {tab === 'permissions' && (
        <PermissionPane
          subject={botId}
          ofBot
          load={async (call, client) => {
            const answer = await call('bot:get-permissions', { botId, botDatabaseId, client: client || undefined });
            return { general: answer.general, clientId: answer.clientDatabaseId, client: answer.clientPermissions };
          }}
          listClients={(call) => call('bot:list-permission-clients', { botId, botDatabaseId })}
          set={async (call, change) => {
            await call('bot:set-permission', { botId, botDatabaseId, ...change });
            tell(BOT_CHANGED, null);
          }}
        />
      )}
      {tab === 'playlists' && <PlaylistsTab botDatabaseId={botDatabaseId} />}
    </WindowLayout>
  );
}
