import { t } from '../../i18n';
import { TextArea, TextField } from '../../ui';
import { useServerForm } from '../../window/connection';
import type { ToolProps } from './AdminToolWindow';
import { SendForm } from './SendForm';

const EMPTY = { subject: '', message: '' };

export function MessageForm({ target: { uid, name } }: ToolProps) {
  const [typed, setTyped] = useServerForm(['offline-message', uid], EMPTY);
  const [subject, message] = [typed.subject.trim(), typed.message.trim()];
  return (
    <SendForm
      label={t('adminTools.recipient')}
      name={name || uid}
      submitLabel={t('adminTools.sendMessage')}
      ready={Boolean(uid && subject && message)}
      onDone={() => setTyped(EMPTY)}
      send={(call) => call('connection:send-offline-message', { recipientUid: uid!, subject, message })}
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
