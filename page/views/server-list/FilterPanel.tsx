import { t } from '../../i18n';
import { Button, Card, NumberField, Row, Select, Switch } from '../../ui';
import type { Filter } from './filter';

interface Props {
  filter: Filter;
  changed: boolean;
  onChange(change: Partial<Filter>): void;
  onReset(): void;
  onApply(): void;
}

const CHOICES = [null, true, false];

export function FilterPanel({ filter, changed, onChange, onReset, onApply }: Props) {
  const range = (kind: 'users' | 'slots', title: string) => {
    const [enabled, min, max] = [`${kind}Enabled`, `${kind}Min`, `${kind}Max`] as const;
    return (
      <Card title={title}>
        <Switch
          label={t(`serverList.${kind}FilterLabel`)}
          checked={filter[enabled]}
          onChange={(on) => onChange({ [enabled]: on })}
        />
        <Row>
          {Object.entries({ rangeFrom: min, usersRangeTo: max }).map(([label, end]) => (
            <NumberField
              key={label}
              label={t(`serverList.${label}`)}
              whenEmpty={0}
              disabled={!filter[enabled]}
              value={filter[end]}
              onChange={(value) => onChange({ [end]: value })}
            />
          ))}
        </Row>
      </Card>
    );
  };
  const choice = (name: 'passwordOnly' | 'createChannelsOnly', label: string, texts: [string, string, string]) => (
    <Select
      label={label}
      value={String(filter[name])}
      options={CHOICES.map((value, at) => ({ value: String(value), label: texts[at] }))}
      onChange={(value) => onChange({ [name]: CHOICES.find((one) => String(one) === value) })}
    />
  );
  return (
    <>
      {range('users', t('serverList.players'))}
      {range('slots', t('serverList.maxSlots'))}
      <Card title={t('serverList.advanced')}>
        {choice('passwordOnly', t('serverList.columnPassword'), [
          t('serverList.passwordAny'),
          t('serverList.passwordOnly'),
          t('serverList.passwordNone'),
        ])}
        {choice('createChannelsOnly', t('serverList.columnCreateChannels'), [
          t('serverList.createChannelsAny'),
          t('serverList.createChannelsYes'),
          t('serverList.createChannelsNo'),
        ])}
      </Card>
      <Row>
        <Button onClick={onReset}>{t('serverList.resetFilters')}</Button>
        <Button variant="primary" disabled={!changed} onClick={onApply}>
          {t('serverList.applyFilters')}
        </Button>
      </Row>
    </>
  );
}
