import { t } from '../../i18n';
import { TextArea, TextField } from '../../ui';
import { useServerPlace } from '../../window/connection';
import { useForm } from '../../window/drafts';
import type { ToolProps } from './AdminToolWindow';
import { SendForm } from './SendForm';

const EMPTY = { subject: '', message: '' };

export function MessageForm({ target: { uid, name } }: ToolProps) {
  const place = useServerPlace(['offline-message', uid]);
  const [typed, setTyped] = useForm(place, EMPTY);
  const [subject, message] = [typed.subject.trim(), typed.message.trim()];
  return (
    <SendForm
      label={t('adminTools.recipient')}
      name={name || uid}
      submitLabel={t('adminTools.sendMessage')}
      ready={Boolean(uid && subject && message)}
      place={place}
      send={(call, asked) =>
        call('connection:send-offline-message', { recipientUid: uid!, subject, message, ...asked })
      }
    >
      <TextField
        autoFocus
        label={t('adminTools.subject')}
        maxLength={100}
        value={typed.subject}
        onChange={(subject) => setTyped({ subject })}
      />
      <TextArea
        label={t('adminTools.message')}
        rows={9}
        value={typed.message}
        onChange={(message) => setTyped({ message })}
      />
    </SendForm>
  );
}
