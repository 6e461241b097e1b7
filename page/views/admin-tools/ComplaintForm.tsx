import { t } from '../../i18n';
import { TextArea } from '../../ui';
import { useServerForm } from '../../window/connection';
import type { ToolProps } from './AdminToolWindow';
import { SendForm } from './SendForm';

export function ComplaintForm({ target: { db, name } }: ToolProps) {
  const [message, setMessage] = useServerForm<string>(['complaint', db], '');
  return (
    <SendForm
      label={t('adminTools.complaintAbout')}
      name={name}
      hint={t('adminTools.complaintHint')}
      submitLabel={t('adminTools.submitComplaint')}
      ready={Boolean(db && message.trim())}
      onDone={() => setMessage('')}
      send={(call) => call('connection:add-complaint', { targetDatabaseId: db!, message: message.trim() })}
    >
      <TextArea
        autoFocus
        label={t('adminTools.reason')}
        rows={8}
        maxLength={2000}
        counts
        value={message}
        onChange={setMessage}
      />
    </SendForm>
  );
}
