import { useState } from 'react';
import { useI18n } from '../../i18n';
import { TextArea, TextField } from '../../ui';
import type { ToolProps } from './AdminToolWindow';
import { SendForm } from './SendForm';

export function MessageForm({ target: { uid, name } }: ToolProps) {
  const { t } = useI18n();
  const [typedSubject, setSubject] = useState('');
  const [typedMessage, setMessage] = useState('');
  const [subject, message] = [typedSubject.trim(), typedMessage.trim()];
  return (
    <SendForm
      label={t('adminTools.recipient')}
      name={name || uid}
      submitLabel={t('adminTools.sendMessage')}
      ready={Boolean(uid && subject && message)}
      send={(call) => call('connection:send-offline-message', { recipientUid: uid!, subject, message })}
    >
      <TextField autoFocus label={t('adminTools.subject')} maxLength={100} value={typedSubject} onChange={setSubject} />
      <TextArea label={t('adminTools.message')} rows={9} value={typedMessage} onChange={setMessage} />
    </SendForm>
  );
}
