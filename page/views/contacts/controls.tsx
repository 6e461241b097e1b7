import { useI18n } from '../../i18n';
import { type ContactDefaults, DISPLAY_MODES, IGNORE_SWITCHES } from '../../services/contacts/contacts';
import { Card, Segmented, Switch } from '../../ui';

interface Props {
  value: ContactDefaults;
  onChange(change: Partial<ContactDefaults>): void;
}

export function StatusCard({ value, onChange }: Props) {
  const { t } = useI18n();
  return (
    <Card title={t('contacts.status')}>
      <Segmented
        label={t('contacts.status')}
        value={value.status}
        onChange={(status) => onChange({ status })}
        options={(['acquaintance', 'friend', 'blocked'] as const).map((status) => ({
          value: status,
          label: t(`contacts.status.${status}`),
        }))}
      />
    </Card>
  );
}

export function DisplayChoice({ value, onChange }: Props) {
  const { t } = useI18n();
  return (
    <Segmented
      label={t('contacts.display')}
      value={value.displayMode}
      onChange={(displayMode) => onChange({ displayMode })}
      options={DISPLAY_MODES.map((mode) => ({ value: mode, label: t(`contacts.display.${mode}`) }))}
    />
  );
}

export function RuleCards({ value, onChange }: Props) {
  const { t } = useI18n();
  return (
    <>
      <Card title={t('contacts.ignore')}>
        {IGNORE_SWITCHES.map((name) => (
          <Switch
            key={name}
            label={t(`contacts.ignore.${name}`)}
            checked={value.ignore[name]}
            onChange={(on) => onChange({ ignore: { ...value.ignore, [name]: on } })}
          />
        ))}
      </Card>
      <Card title={t('contacts.whisper')}>
        <Segmented
          label={t('contacts.whisper')}
          value={value.whisper}
          onChange={(whisper) => onChange({ whisper })}
          options={[
            { value: 'allow', label: t('contacts.whisper.allow') },
            { value: 'deny', label: t('contacts.whisper.deny') },
          ]}
        />
        <span className="yorn-hint">{t('contacts.whisperHint')}</span>
      </Card>
    </>
  );
}
