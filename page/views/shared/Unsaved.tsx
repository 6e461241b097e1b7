import { t } from '../../i18n';

/** What was changed and not sent may be on another of the form's tabs: it says in which fields. */
export function Unsaved({ fields }: { fields: readonly string[] }) {
  if (fields.length === 0) return null;
  const words = `${t('common.unsavedChanges')}: ${[...new Set(fields)].join(', ')}`;
  return (
    <span className="yorn-hint yorn-ellipsis" title={words}>
      {words}
    </span>
  );
}
