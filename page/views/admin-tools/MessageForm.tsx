import { useState } from 'react';
import { closeWindow } from '../../bridge';
import { useI18n } from '../../i18n';
import { Button, Notice, Spacer, TextArea, TextField, WindowLayout } from '../../ui';
import { useWindowConnection } from '../../window/connection';
import type { ToolProps } from './AdminToolWindow';
import { useSending } from './use-tool';

export function MessageForm({ target: { uid, name } }: ToolProps) {
  const { t } = useI18n();
  const { call } = useWindowConnection();
  const { busy, error, send } = useSending(closeWindow);
  const [typedSubject, setSubject] = useState('');
  const [typedMessage, setMessage] = useState('');
  const [subject, message] = [typedSubject.trim(), typedMessage.trim()];
  const ready = Boolean(uid && subject && message);
  const submit = () =>
    ready && send(() => call('connection:send-offline-message', { recipientUid: uid!, subject, message }));
  return (
    <WindowLayout
      className="admin-form"
      onSubmit={submit}
      footer={
        <>
          <Spacer />
          <Button disabled={busy} onClick={closeWindow}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" variant="primary" disabled={busy || !ready}>
            {t('adminTools.sendMessage')}
          </Button>
        </>
      }
    >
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
      <TextArea label={t('adminTools.message')} rows={9} disabled={busy} value={typedMessage} onChange={setMessage} />
      {error && <Notice kind="error">{error}</Notice>}
    </WindowLayout>
  );
}
