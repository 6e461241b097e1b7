import { useEffect, useState } from 'react';
import { errorText } from '../../bridge/errors';
import { useI18n } from '../../i18n';
import { useStoredFlag } from '../../lib/settings';
import { type Devices, isNativeDeviceId, NO_DEVICES } from '../../services/audio/devices';
import { audioKey } from '../../services/audio/preferences';
import { onKeyboardLost } from '../../services/keymap/hotkeys';
import { Button, classes, Notice, Range, Row } from '../../ui';
import { useChosenDevice } from './audio-rows';
import { useMicrophoneLevel } from './microphone-level';
import { Group, SwitchRow } from './rows';

/** The user reads the level's 0 to 100 as -50 to +50. */
const shown = (level: number) => `${level > 50 ? '+' : ''}${Math.round(level) - 50}`;
const SCALE = Array.from({ length: 11 }, (_, index) => shown(index * 10));

interface Props {
  devices: Devices;
  threshold: number;
  /** Absent while the threshold plays no part. */
  onThreshold?(threshold: number): void;
}

export function MicrophoneTest({ devices, threshold, onThreshold }: Props) {
  const { t } = useI18n();
  const device = useChosenDevice('input');
  const [wanted, setWanted] = useState(false);
  const [error, setError] = useState('');
  const engineHasDevices = [...devices.input, ...devices.output].some(({ id }) => isNativeDeviceId(id));
  const isListed = devices !== NO_DEVICES;
  const source = engineHasDevices ? 'engine' : isListed && !isNativeDeviceId(device.id) ? 'page' : null;
  const testing = wanted && source !== null;

  const monitored = useStoredFlag(audioKey('micTestMonitor'), true);
  const level = useMicrophoneLevel(testing ? source : null, device, monitored, (failure) => {
    setError(errorText(failure));
    setWanted(false);
  });

  // Nobody else hears the user meanwhile, and no other window would say so.
  useEffect(() => (testing ? onKeyboardLost(() => setWanted(false)) : undefined), [testing]);

  const isOpen = testing && level >= threshold;
  const levelText = isOpen ? t('settings.audio.transmitting') : t('settings.audio.belowThreshold');
  const idleText = onThreshold ? t('settings.audio.dragMarker') : t('settings.audio.thresholdUnused');

  function toggle() {
    setError('');
    setWanted(!testing);
  }

  return (
    <Group title={t('settings.audio.testTitle')}>
      <div className={classes('settings-meter', isOpen && 'is-open', !onThreshold && 'is-disabled')} dir="ltr">
        <div
          className="settings-meter-track"
          role="meter"
          aria-label={t('settings.audio.level')}
          aria-valuenow={Math.round(level)}
        >
          <div style={{ width: `${level}%` }} />
        </div>
        <Range
          aria-label={t('settings.audio.threshold')}
          min={-50}
          max={50}
          value={Math.round(threshold) - 50}
          disabled={!onThreshold}
          onChange={(value) => onThreshold?.(value + 50)}
        />
        <div className="settings-meter-scale" aria-hidden>
          {SCALE.map((mark) => (
            <span key={mark}>{mark}</span>
          ))}
        </div>
      </div>
      <div className="settings-row yorn-row">
        <span className="settings-row-label">{t('settings.audio.thresholdValue', { value: shown(threshold) })}</span>
        <span className="yorn-hint">{testing ? levelText : idleText}</span>
      </div>
      <Row>
        <Button disabled={!source} title={source ? undefined : t('settings.audio.micTestUnavailable')} onClick={toggle}>
          {testing ? t('settings.audio.stopTest') : t('settings.audio.startTest')}
        </Button>
        <span className={classes('settings-lamp', testing && 'is-live', isOpen && 'is-open')} />
        <span className="yorn-hint">
          {testing ? t('settings.audio.testSpeakHint') : t('settings.audio.testLiveHint')}
        </span>
      </Row>
      <SwitchRow
        setting="audio.micTestMonitor"
        fallback
        label={t('settings.audio.micMonitor')}
        hint={t('settings.audio.micMonitorHint')}
        onChange={() => setError('')}
      />
      <Notice kind="error">{error}</Notice>
      {wanted && !source && <Notice kind="error">{t('settings.audio.micTestUnavailableError')}</Notice>}
    </Group>
  );
}
