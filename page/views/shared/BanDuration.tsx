import { t } from '../../i18n';
import { DurationField } from '../../ui';

const DURATIONS = [0, 3600, 86_400, 604_800, 2_592_000];

interface Props {
  label: string;
  /** In seconds. */
  value: number;
  onChange(seconds: number): void;
}

export function BanDuration(props: Props) {
  const choices = DURATIONS.map((seconds) => [seconds, t(`banList.duration.${seconds}`)] as const);
  return <DurationField {...props} choices={choices} zero={t('banList.permanent')} />;
}
