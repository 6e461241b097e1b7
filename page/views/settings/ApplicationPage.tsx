import { useEffect, useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import type { ClientActivity } from '../../contract';
import { type Translate, useI18n } from '../../i18n';
import { useStoredText, writeSetting } from '../../lib/settings';
import { useViewPreferences } from '../../services/appearance/view-preferences';
import { Select, Switch } from '../../ui';
import { SpriteIcon } from '../../ui/SpriteIcon';
import { entriesOf, type Page, plainLabel, settingKey } from './page';
import { FieldRow, Group, SwitchRow, useBackEndSetting, useStoredChoice } from './rows';

const ACTIVITY_MS = 5000;

const COLOURS = {
  talkGlowColor: '#4cbeff',
  whisperTalkGlowColor: '#c90b0e',
  channelCommanderTalkGlowColor: '#afa200',
};

function Startup() {
  const { t } = useI18n();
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

function ColourRow({ name }: { name: keyof typeof COLOURS }) {
  const { t } = useI18n();
  const key = settingKey(`appearance.${name}`);
  const stored = useStoredText(key) ?? '';
  const label = t(`settings.application.${name}`);
  return (
    <FieldRow label={label}>
      <input
        type="color"
        className="settings-colour"
        aria-label={label}
        value={/^#[\da-f]{6}$/i.test(stored) ? stored : COLOURS[name]}
        onChange={(event) => writeSetting(key, event.target.value)}
      />
    </FieldRow>
  );
}

function Appearance() {
  const { t } = useI18n();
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
      {(Object.keys(COLOURS) as (keyof typeof COLOURS)[]).map((name) => (
        <ColourRow key={name} name={name} />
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

function activityText(activity: ClientActivity | null, t: Translate): string {
  const name = activity?.name?.trim();
  if (!activity || !name || (activity.kind !== 'game' && activity.kind !== 'music'))
    return t('settings.activity.nothing');
  if (activity.kind === 'game') return t('activity.playing', { name });
  return activity.detail
    ? t('activity.listeningTrack', { name, detail: activity.detail })
    : t('activity.listening', { name });
}

function Activity() {
  const { t } = useI18n();
  const [activity, setActivity] = useState<ClientActivity | null>(null);
  const look = () => orvaneInvoke('activity:get-current').then(setActivity, () => setActivity(null));
  useEffect(() => {
    void look();
    const timer = setInterval(look, ACTIVITY_MS);
    return () => clearInterval(timer);
  }, []);
  const [settings, change] = useBackEndSetting(
    { share: true, games: true, music: true },
    () => orvaneInvoke('activity:get-settings'),
    (chosen) => orvaneInvoke('activity:set-settings', chosen).then(look),
  );

  const row = (name: keyof typeof settings) => (
    <Switch
      label={t(`settings.activity.${name}`)}
      disabled={name !== 'share' && !settings.share}
      checked={settings[name]}
      onChange={(on) => change({ [name]: on })}
    />
  );
  const text = activityText(activity, t);
  const isNothing = text === t('settings.activity.nothing');
  return (
    <Group title={t('settings.activity.title')} description={t('settings.activity.description')}>
      {row('share')}
      {row('games')}
      {row('music')}
      <FieldRow label={t('settings.activity.now')}>
        <span className="yorn-hint" role="status">
          {!isNothing && <SpriteIcon id={activity?.kind === 'game' ? 'client-play' : 'client-music'} size={14} />}{' '}
          {text}
        </span>
      </FieldRow>
    </Group>
  );
}

function Updates() {
  const { t } = useI18n();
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
  const { t } = useI18n();
  return (
    <>
      <Startup />
      <Appearance />
      <Activity />
      <Group title={t('settings.application.permissions')}>
        <SwitchRow
          setting="showAllPermissions"
          fallback={false}
          label={plainLabel(t('settings.application.showAllPermissions'))}
        />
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
      ...Object.keys(COLOURS),
      'fontSize',
    ),
    ...entriesOf('activity', 'title', 'share', 'games', 'music', 'now'),
    ...entriesOf('application', 'permissions', 'showAllPermissions'),
    ...entriesOf('application', 'updates', ['updateChannel', 'updateChannelHint']),
  ],
  View: ApplicationPage,
};
