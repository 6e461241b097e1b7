import { t } from '../../i18n';
import type { HotkeyAction } from '../../services/keymap/hotkeys';
import { Button, Row } from '../../ui';
import { HotkeyRow, saveBindings } from './HotkeyRow';
import { entriesOf, type Page } from './page';
import { Group, SwitchRow } from './rows';

/** By group, each action with its icon. */
const KEYMAP: Record<string, Partial<Record<HotkeyAction, string>>> = {
  connection: { disconnect: 'disconnect', disconnectAll: 'disconnect_all' },
  microphone: { toggleMute: 'input_muted', muteOff: 'activate_microphone', muteOn: 'deactivate_microphone' },
  speaker: { toggleDeafen: 'output_muted' },
  away: { toggleAway: 'away' },
  recording: { toggleRecording: 'recording_start', toggleChannelCommander: 'player_commander_on' },
  ptt: { ptt: 'activate_microphone' },
  channelTree: { treeMultiSelect: 'move_client_to_own_channel' },
};

function KeymapPage() {
  return (
    <Group title={t('settings.hotkeys.title')} description={t('settings.hotkeys.description')}>
      <SwitchRow
        setting="hotkeys.global"
        fallback
        label={t('settings.hotkeys.global')}
        hint={t('settings.hotkeys.globalHint')}
      />
      {Object.entries(KEYMAP).map(([group, actions]) => (
        <div key={group} className="settings-keymap-group">
          <div className="settings-caption">{t(`settings.hotkeys.group.${group}`)}</div>
          <div className="settings-list">
            {Object.entries(actions).map(([action, icon]) => (
              <HotkeyRow
                key={action}
                action={action as HotkeyAction}
                label={t(`settings.hotkeys.${action}`)}
                icon={`client-${icon}`}
              />
            ))}
          </div>
        </div>
      ))}
      <Row>
        <Button onClick={() => saveBindings({})}>{t('settings.hotkeys.resetDefaults')}</Button>
      </Row>
    </Group>
  );
}

export const keymapPage: Page = {
  id: 'keymap',
  icon: 'M4 5h12a1.5 1.5 0 0 1 1.5 1.5v7A1.5 1.5 0 0 1 16 15H4a1.5 1.5 0 0 1-1.5-1.5v-7A1.5 1.5 0 0 1 4 5zM6 8.5h.1M10 8.5h.1M14 8.5h.1M7 12h6',
  entries: [
    ...entriesOf('hotkeys', 'title', ['global', 'globalHint'], 'resetDefaults'),
    ...Object.entries(KEYMAP).flatMap(([group, actions]) =>
      entriesOf('hotkeys', `group.${group}`, ...Object.keys(actions)).slice(1),
    ),
  ],
  View: KeymapPage,
};
