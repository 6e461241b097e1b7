import { orvaneInvoke } from '../../bridge';
import { t } from '../../i18n';
import { useStoredText, writeSetting } from '../../lib/settings';
import { type Glow, GLOWS } from '../../services/appearance/appearance';
import { useViewPreferences } from '../../services/appearance/view-preferences';
import { activityLabel } from '../../services/tree/activity';
import { Select, Switch } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { useLoader } from '../../window/use-loader';
import { entriesOf, type Page, settingKey } from './page';
import { FieldRow, Group, SwitchRow, useBackEndSetting, useStoredChoice } from './rows';

const ACTIVITY_MS = 5000;

function Startup() {
  const [{ supported, enabled, startHidden }, change] = useBackEndSetting(
    { supported: undefined as boolean | undefined, enabled: false, startHidden: false },
    () => orvaneInvoke('app:get-autostart'),
    (chosen) => orvaneInvoke('app:set-autostart', chosen),
  );
  return (
    <Group title={t('settings.application.startup')} description={t('settings.application.startupDescription')}>
      <Switch
        label={t('settings.application.autostart')}
        hint={t(`settings.application.${supported === false ? 'autostartUnsupported' : 'autostartHint'}`)}
        disabled={!supported}
        checked={enabled}
        onChange={(on) => change({ enabled: on })}
      />
      <Switch
        label={t('settings.application.autostartHidden')}
        disabled={!supported || !enabled}
        checked={startHidden}
        onChange={(on) => change({ startHidden: on })}
      />
    </Group>
  );
}

function ColourRow({ glow: { key, setting, colour } }: { glow: Glow }) {
  const stored = useStoredText(key) ?? '';
  const label = t(`settings.application.${setting}`);
  return (
    <FieldRow label={label}>
      <input
        type="color"
        className="settings-colour"
        aria-label={label}
        value={/^#[\da-f]{6}$/i.test(stored) ? stored : colour}
        onChange={(event) => writeSetting(key, event.target.value)}
      />
    </FieldRow>
  );
}

function Appearance() {
  const [view, updateView] = useViewPreferences();
  const viewSwitch = (field: 'showHostBanner' | 'showMasterVolume' | 'showSeasonalEffects', label: string) => (
    <Switch
      label={t(`settings.application.${label}`)}
      checked={view[field] !== false}
      onChange={(shown) => updateView({ [field]: shown })}
    />
  );
  return (
    <Group title={t('settings.application.appearance')}>
      <Select
        label={t('settings.application.colorScheme')}
        options={[
          { value: 'dark', label: t('settings.application.themeDark') },
          { value: 'light', label: t('settings.application.themeLight') },
        ]}
        value={useStoredChoice('appearance.theme', ['dark', 'light'])}
        onChange={(scheme) => writeSetting(settingKey('appearance.theme'), scheme)}
      />
      {viewSwitch('showHostBanner', 'showHostBanner')}
      {viewSwitch('showMasterVolume', 'masterVolumeToolbar')}
      {viewSwitch('showSeasonalEffects', 'seasonalEffects')}
      <SwitchRow
        setting="hostnameBackdrop"
        fallback={false}
        label={t('settings.application.disableHostBannerBackgrounds')}
        hint={t('settings.storedOnly')}
      />
      {GLOWS.map((glow) => (
        <ColourRow key={glow.key} glow={glow} />
      ))}
      <Select
        label={t('settings.application.fontSize')}
        options={[
          { value: '12', label: t('settings.application.fontSizeSmall') },
          { value: '14', label: t('settings.application.fontSizeNormal') },
          { value: '16', label: t('settings.application.fontSizeLarge') },
        ]}
        value={useStoredChoice('application.fontSize', ['14', '12', '16'])}
        onChange={(size) => writeSetting(settingKey('application.fontSize'), size)}
      />
    </Group>
  );
}

function Activity() {
  const look = () => orvaneInvoke('activity:get-current').catch(() => null);
  const { data: activity, reload } = useLoader(look, [], { everyMs: ACTIVITY_MS });
  const [settings, change] = useBackEndSetting(
    { share: true, games: true, music: true },
    () => orvaneInvoke('activity:get-settings'),
    (chosen) => orvaneInvoke('activity:set-settings', chosen).then(reload),
  );

  const row = (name: keyof typeof settings) => (
    <Switch
      label={t(`settings.activity.${name}`)}
      disabled={name !== 'share' && !settings.share}
      checked={settings[name]}
      onChange={(on) => change({ [name]: on })}
    />
  );
  const label = activityLabel(activity);
  return (
    <Group title={t('settings.activity.title')} description={t('settings.activity.description')}>
      {row('share')}
      {row('games')}
      {row('music')}
      <FieldRow label={t('settings.activity.now')}>
        <span className="yorn-hint" role="status">
          {label && <SpriteIcon id={activity?.kind === 'game' ? 'client-play' : 'client-music'} size={14} />}{' '}
          {label ?? t('settings.activity.nothing')}
        </span>
      </FieldRow>
    </Group>
  );
}

function Updates() {
  const [{ channel, releaseChannelEnabled: hasRelease }, change] = useBackEndSetting(
    { channel: 'beta' as 'beta' | 'release', releaseChannelEnabled: true },
    () => orvaneInvoke('updater:get-channel'),
    (chosen) => orvaneInvoke('updater:set-channel', chosen.channel!),
  );
  return (
    <Group title={t('settings.application.updates')} description={t('settings.application.updatesDescription')}>
      <Select
        label={t('settings.application.updateChannel')}
        hint={
          hasRelease ? t('settings.application.updateChannelHint') : t('settings.application.updateChannelHintBetaOnly')
        }
        options={[
          { value: 'beta', label: t('common.beta') },
          {
            value: 'release',
            label: hasRelease ? t('common.release') : t('common.releaseUnavailable'),
            disabled: !hasRelease,
          },
        ]}
        value={hasRelease ? channel : 'beta'}
        onChange={(next) => change({ channel: next })}
      />
    </Group>
  );
}

function ApplicationPage() {
  return (
    <>
      <Startup />
      <Appearance />
      <Activity />
      <Group title={t('settings.application.permissions')}>
        <SwitchRow setting="showAllPermissions" fallback={false} label={t('settings.application.showAllPermissions')} />
      </Group>
      <Updates />
    </>
  );
}

export const applicationPage: Page = {
  id: 'application',
  icon: 'M4.5 3.5h11a1.5 1.5 0 0 1 1.5 1.5v10a1.5 1.5 0 0 1-1.5 1.5h-11A1.5 1.5 0 0 1 3 15V5a1.5 1.5 0 0 1 1.5-1.5zM3 7.5h14M5.5 5.5h.1M7.5 5.5h.1',
  entries: [
    ...entriesOf('application', 'startup', ['autostart', 'autostartHint'], 'autostartHidden'),
    ...entriesOf(
      'application',
      'appearance',
      'colorScheme',
      'showHostBanner',
      'masterVolumeToolbar',
      'seasonalEffects',
      'disableHostBannerBackgrounds',
      ...GLOWS.map(({ setting }) => setting),
      'fontSize',
    ),
    ...entriesOf('activity', 'title', 'share', 'games', 'music', 'now'),
    ...entriesOf('application', 'permissions', 'showAllPermissions'),
    ...entriesOf('application', 'updates', ['updateChannel', 'updateChannelHint']),
  ],
  View: ApplicationPage,
};
