import type { DeviceSelection } from '../../contract/audio-devices';
import { t } from '../../i18n';
import { type AudioDevice, nameInId, resolveDevice } from '../../services/audio/devices';
import { Button, Row, Select } from '../../ui';

interface Props {
  label: string;
  /** What the select shows when there is no device. */
  emptyLabel: string;
  devices: AudioDevice[];
  chosen: DeviceSelection;
  onChoose(device: DeviceSelection): void;
  onRefresh(): void;
}

export function DeviceSelect({ label, emptyLabel, devices, chosen, onChoose, onRefresh }: Props) {
  // ALSA calls its default device "default", which tells nobody anything.
  const defaultName = devices.find(({ isDefault, name }) => isDefault && name !== 'default')?.name;
  const systemDefault = t('settings.audio.systemDefault') + (defaultName ? ` (${defaultName})` : '');
  const options = [
    { value: 'default', label: devices.length > 0 ? systemDefault : emptyLabel },
    ...devices.filter(({ id }) => id !== 'default').map(({ id, name }) => ({ value: id, label: name })),
  ];
  const { id, name } = resolveDevice(devices, chosen);
  const isThere = options.some((option) => option.value === id);
  if (!isThere) {
    const label = name || nameInId(id);
    // Nothing is known yet while the list is being made.
    options.push({ value: id, label: devices.length > 0 ? t('settings.audio.unplugged', { name: label }) : label });
  }
  const shown = options.find((option) => option.value === id)!;
  return (
    <Row>
      <Select
        label={label}
        title={shown.label}
        options={options}
        value={shown.value}
        onChange={(value) => onChoose(resolveDevice(devices, { id: value, name: value === id ? name : '' }))}
      />
      <Button aria-label={`${t('settings.audio.refresh')}: ${label}`} onClick={onRefresh}>
        {t('settings.audio.refresh')}
      </Button>
    </Row>
  );
}
