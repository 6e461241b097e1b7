import { t } from '../../i18n';
import { TextArea } from '../../ui';
import { useServerPlace } from '../../window/connection';
import { useForm } from '../../window/drafts';
import type { ToolProps } from './AdminToolWindow';
import { SendForm } from './SendForm';

export function ComplaintForm({ target: { db, name } }: ToolProps) {
  const place = useServerPlace(['complaint', db]);
  const [message, setMessage] = useForm<string>(place, '');
  return (
    <SendForm
      label={t('adminTools.complaintAbout')}
      name={name}
      hint={t('adminTools.complaintHint')}
      submitLabel={t('adminTools.submitComplaint')}
      ready={Boolean(db && message.trim())}
      place={place}
      send={(call, asked) =>
        call('connection:add-complaint', { targetDatabaseId: db!, message: message.trim(), ...asked })
      }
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
