import { useI18n } from '../../i18n';

/** What was changed and not sent may be on another of the form's tabs: it says in which fields. */
export function Unsaved({ fields }: { fields: readonly (string | false)[] }) {
  const { t } = useI18n();
  const words = `${t('common.unsavedChanges')}: ${fields.filter(Boolean).join(', ')}`;
  return (
    <span className="yorn-hint yorn-ellipsis" title={words}>
      {words}
    </span>
  );
}
