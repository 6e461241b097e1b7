// What the microphone page and the playback page have in common.
import { useEffect, useState } from 'react';
import { orvaneInvoke, orvaneOn } from '../../bridge';
import { type DeviceSelection, nativeAudioBackendsForPlatform } from '../../contract/audio-devices';
import { useI18n } from '../../i18n';
import { orderedSender } from '../../lib/ordered-sender';
import { readText, useStoredText, writeSetting } from '../../lib/settings';
import { useDeviceFault } from '../../services/audio/device-faults';
import { chooseDevice, type Devices, listDevices, NO_DEVICES, resolveDevice } from '../../services/audio/devices';
import {
  audioKey,
  backendOf,
  deviceFields,
  deviceOf,
  type Direction,
  forgetSink,
  loadMergedAudioPreferences,
  PLATFORM,
  storedDevice,
  storeDevice,
} from '../../services/audio/preferences';
import { Button, Notice, Row, Select } from '../../ui';
import { useAction } from '../../window/use-action';
import { useLoader } from '../../window/use-loader';
import { DeviceSelect } from '../shared/DeviceSelect';
import { Group } from './rows';

const SIDES = {
  input: { name: 'capture', emptyLabel: 'settings.audio.noDevice' },
  output: { name: 'playback', emptyLabel: 'common.standard' },
};

type Level = 'playback-boost' | 'microphone-volume' | 'noise-suppression-strength';

export function sliderSender(channel: `voice:set-${Level}`): (value: number) => void {
  return orderedSender((value: number) => orvaneInvoke(channel, value).catch(() => {}));
}

interface DeviceList {
  devices: Devices;
  refresh(): void;
}

/** Lists the devices when the page opens, and brings the stored choice in line with the engine's and with the list. */
export function useDeviceList(): DeviceList {
  const { data: devices = NO_DEVICES, reload: refresh } = useLoader(async () => {
    const listed = await listDevices();
    const preferences = await loadMergedAudioPreferences();
    for (const direction of ['input', 'output'] as const) {
      storeDevice(direction, resolveDevice(listed[direction], deviceOf(preferences, direction)));
    }
    return listed;
  });
  useEffect(() => orvaneOn('voice:on-devices-changed', () => void refresh()), [refresh]);
  return { devices, refresh };
}

export function useChosenDevice(direction: Direction): DeviceSelection {
  useStoredText(audioKey(`${direction}DeviceId`));
  useStoredText(audioKey(`${direction}DeviceName`));
  return storedDevice(direction);
}

function storedBackends() {
  return {
    captureBackend: backendOf(readText(audioKey('captureBackend'))),
    playbackBackend: backendOf(readText(audioKey('playbackBackend'))),
  };
}

export function DeviceGroup({ direction, devices, refresh }: DeviceList & { direction: Direction }) {
  const { t } = useI18n();
  const { name, emptyLabel } = SIDES[direction];
  const backendKey = audioKey(`${name}Backend`);
  const fault = useDeviceFault(direction);
  const backends = nativeAudioBackendsForPlatform(PLATFORM).map((value) => ({
    value,
    label: t(`settings.audio.${value === 'auto' ? 'autoMode' : value}`),
  }));

  function chooseBackend(backend: string) {
    writeSetting(backendKey, backend);
    orvaneInvoke('voice:set-audio-backends', storedBackends()).then(refresh, refresh);
  }

  return (
    <Group title={t('settings.audio.deviceTitle')} description={t('settings.audio.applyHint')}>
      <Select
        label={t(`settings.audio.${name}Mode`)}
        options={backends}
        value={backendOf(useStoredText(backendKey))}
        onChange={chooseBackend}
      />
      <DeviceSelect
        label={t(`settings.audio.${name}Device`)}
        emptyLabel={t(emptyLabel)}
        devices={devices[direction]}
        chosen={useChosenDevice(direction)}
        onChoose={(device) => chooseDevice(direction, device).catch(() => {})}
        onRefresh={refresh}
      />
      <Notice kind="error">{fault}</Notice>
    </Group>
  );
}

export function ApplyBar() {
  const { t } = useI18n();
  const { busy, error, run } = useAction();
  const [done, setDone] = useState('');

  const apply = () =>
    run(async () => {
      setDone('');
      const devices = deviceFields(storedDevice('input'), storedDevice('output'));
      const answer = await orvaneInvoke('voice:apply-audio-settings', { ...devices, ...storedBackends() });
      forgetSink();
      setDone(answer?.restarted ? t('settings.audio.restarted') : t('settings.audio.savedPendingConnect'));
    }, t('settings.audio.restartFailed'));

  return (
    <Row className="settings-apply">
      <span className={error ? 'yorn-error' : 'yorn-hint'} role="status">
        {error || done}
      </span>
      <Button variant="primary" disabled={busy} onClick={apply}>
        {busy ? t('settings.audio.applying') : t('settings.audio.apply')}
      </Button>
    </Row>
  );
}
