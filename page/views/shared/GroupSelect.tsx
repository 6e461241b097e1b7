import type { PermissionGroupTarget } from '../../contract';
import { t } from '../../i18n';
import { Select } from '../../ui';
import { useConnectionLoader } from '../../window/use-loader';

interface Props {
  label: string;
  /** Groups of the server, or those that clients have in a channel. */
  kind: PermissionGroupTarget;
  value: number;
  onChange(groupId: number): void;
}

/** A group of the window's server. One that the list lacks keeps its number. */
export function GroupSelect({ label, kind, value, onChange }: Props) {
  const { data: groups = [] } = useConnectionLoader(
    (call) => call('permissions:list-groups', { target: kind }),
    [kind],
  );
  const options = groups.map(({ id, name }) => ({ value: String(id), label: name }));
  if (groups.length === 0) options.push({ value: String(value), label: `#${value}` });
  else if (!groups.some(({ id }) => id === value))
    options.unshift({ value: String(value), label: value > 0 ? t('groupSelect.unknown', { id: value }) : '—' });
  return <Select {...{ label, options }} value={String(value)} onChange={(id) => onChange(Number(id))} />;
}
