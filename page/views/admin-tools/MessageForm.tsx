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
      submitLabel={t('adminTools.sendMessage')}
      ready={Boolean(uid && subject && message)}
      send={(call) => call('connection:send-offline-message', { recipientUid: uid!, subject, message })}
    >
      {(busy) => (
        <>
          <div>
            <span className="yorn-hint">{t('adminTools.recipient')}</span>
            <h2>{name || uid || '—'}</h2>
          </div>
          <TextField
            autoFocus
            label={t('adminTools.subject')}
            maxLength={100}
            disabled={busy}
            value={typedSubject}
            onChange={setSubject}
          />
          <TextArea
            label={t('adminTools.message')}
            rows={9}
            disabled={busy}
            value={typedMessage}
            onChange={setMessage}
          />
        </>
      )}
    </SendForm>
  );
}
