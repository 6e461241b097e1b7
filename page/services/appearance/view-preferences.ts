import { orvaneInvoke, orvaneOn, orvaneSend } from '../../bridge';
import type { StatusBarDisplayPreferences, ViewPreferences } from '../../contract';
import { asRecord, readText, writeSetting } from '../../lib/settings';
import { syncedPreference } from '../../lib/synced-preference';

const MIGRATED = 'dvk2.view.display.migrated';

const statusBarPreferences = syncedPreference<StatusBarDisplayPreferences>({
  key: 'dvk2.statusBar.display',
  event: 'dvk2:status-bar-display-preferences',
  defaults: { nickname: true, identity: false, ping: false, connectionQuality: true, serverAddress: false },
  ask: () => orvaneInvoke('app:get-status-bar-display-preferences'),
  tell: (value) => orvaneInvoke('app:patch-status-bar-display-preferences', value),
  follow: (take) => orvaneOn('app:on-status-bar-display-preferences-changed', take),
  keepLocal: (local) => local,
});

export const viewPreferences = syncedPreference<ViewPreferences>({
  key: 'dvk2.view.display',
  event: 'dvk2:view-preferences',
  defaults: {
    showToolbar: true,
    showServerTabs: true,
    showStatusBar: true,
    showMasterVolume: true,
    showHostBanner: true,
    showInfoPanel: true,
    channelTreePoppedOut: false,
    showSeasonalEffects: true,
  },
  async ask() {
    const [answer, window] = await Promise.all([
      orvaneInvoke('app:get-view-preferences'),
      orvaneInvoke('app:get-channel-tree-popout-state').catch(() => null),
    ]);
    return typeof window?.open === 'boolean' ? { ...answer, channelTreePoppedOut: window.open } : answer;
  },
  tell: (value) => orvaneInvoke('app:patch-view-preferences', value),
  // Every update sends the whole object, so a stale `channelTreePoppedOut` would open or close that window.
  follow(take) {
    const stops = [
      orvaneOn('app:on-view-preferences-changed', take),
      orvaneOn('app:on-channel-tree-popout-changed', (state) => take({ channelTreePoppedOut: asRecord(state).open })),
    ];
    return () => stops.forEach((stop) => stop());
  },
  keepLocal(local, { channelTreePoppedOut }) {
    if (readText(MIGRATED) === '1') return undefined;
    writeSetting(MIGRATED, '1');
    return local && { ...local, channelTreePoppedOut };
  },
});

export const useViewPreferences = viewPreferences.use;
export const useStatusBarPreferences = statusBarPreferences.use;

export function setChannelTreePoppedOut(out: boolean): void {
  orvaneSend(out ? 'app:open-channel-tree-window' : 'app:close-channel-tree-window');
}

const SWITCHED_BY: Record<string, keyof ViewPreferences> = {
  'view.toggle.toolbar': 'showToolbar',
  'view.toggle.serverTabs': 'showServerTabs',
  'view.toggle.statusBar': 'showStatusBar',
  'view.toggle.infoPanel': 'showInfoPanel',
  'view.toggle.hostBanner': 'showHostBanner',
  'view.toggle.masterVolume': 'showMasterVolume',
  'view.toggle.seasonalEffects': 'showSeasonalEffects',
};

/** Does what an entry of the view menu stands for. */
export function runViewEntry(id: string | null): void {
  const now = viewPreferences.read();
  const name = SWITCHED_BY[id ?? ''];
  if (name) viewPreferences.update({ [name]: !now[name] });
  if (id === 'view.toggle.channelTreePopout') setChannelTreePoppedOut(!now.channelTreePoppedOut);
  if (id === 'view.hideMainWindow') orvaneSend('app:hide-main-window');
}
