import { useI18n } from '../../i18n';

/** Words wait for their form to be opened again, and may do so on another of its tabs: it says in which fields. */
export function Unsaved({ fields }: { fields: readonly string[] }) {
  const { t } = useI18n();
  const words = [t('common.unsavedChanges'), fields.join(', ')].filter(Boolean).join(': ');
  return (
    <span className="yorn-hint yorn-ellipsis" title={words}>
      {words}
    </span>
  );
}
