import { useI18n } from '../../i18n';

interface Props {
  /** The names of those in which something is written. */
  fields: readonly string[];
  /** Whether there are other changes. */
  more: boolean;
}

/** Words wait for their form to be opened again, and may do so on another of its tabs: it says in which fields. */
export function Unsaved({ fields, more }: Props) {
  const { t } = useI18n();
  const names = [...fields, ...(more && fields.length > 0 ? ['…'] : [])].join(', ');
  const words = [t('common.unsavedChanges'), names].filter(Boolean).join(': ');
  return (
    <span className="yorn-hint yorn-ellipsis" title={words}>
      {words}
    </span>
  );
}
