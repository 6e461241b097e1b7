import type { ReactNode } from 'react';
import { t } from '../../i18n';
import { useSoundPacks } from '../../services/sounds/use-sound-packs';
import { playSound, setSelectedSoundPackId } from '../../store/sounds';
import { Select } from '../../ui';

/** Lets the new pack be heard at once. */
export async function choosePack(id: string): Promise<void> {
  await setSelectedSoundPackId(id);
  await playSound('sound.test');
}

export function SoundPackSelect({ label, hint }: { label: string; hint?: ReactNode }) {
  const { packs, selected, active } = useSoundPacks();
  const options = packs.map(({ id, name, source }) => ({
    value: id,
    label: source === 'imported' ? `${name} ★` : name,
  }));
  if (!active) options.push({ value: selected, label: t('settings.sounds.notLoaded', { id: selected }) });
  return <Select label={label} hint={hint} value={selected} options={options} onChange={(id) => void choosePack(id)} />;
}
