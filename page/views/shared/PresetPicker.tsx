import { t } from '../../i18n';
import { type PresetCategory, usePresets } from '../../services/chat/message-presets';
import { OneLine, Select } from '../../ui';
import './shared.css';

interface Props {
  category: PresetCategory;
  variant?: 'select' | 'list';
  onPick(message: string): void;
}

export function PresetPicker({ category, variant = 'select', onPick }: Props) {
  const presets = usePresets(category);
  const none = presets.length === 0;

  if (variant === 'select') {
    const first = none ? t('moderation.usePresetEmpty') : t('moderation.usePresetPlaceholder');
    const options = [
      { value: '', label: first },
      ...presets.map(({ message }) => ({ value: message, label: message })),
    ];
    return <Select label={t('moderation.usePreset')} value="" options={options} disabled={none} onChange={onPick} />;
  }

  const kind = {
    away: t('settings.messages.presetAway'),
    kick: t('settings.messages.presetKick'),
    ban: t('settings.messages.presetBan'),
  }[category];
  return none ? null : (
    <div className="preset-list" role="group" aria-label={t('moderation.usePreset')}>
      {presets.map(({ id, message }) => (
        <button key={id} type="button" title={message} onClick={() => onPick(message)}>
          <small>{kind}</small>
          <OneLine>{message}</OneLine>
        </button>
      ))}
    </div>
  );
}
