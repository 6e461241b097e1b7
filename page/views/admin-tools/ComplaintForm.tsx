import { useState } from 'react';
import { closeWindow } from '../../bridge';
import { useI18n } from '../../i18n';
import { Button, Notice, Spacer, TextArea, WindowLayout } from '../../ui';
import { useWindowConnection } from '../../window/connection';
import type { ToolProps } from './AdminToolWindow';
import { useSending } from './use-tool';

export function ComplaintForm({ target: { db, name } }: ToolProps) {
  const { t } = useI18n();
  const { call } = useWindowConnection();
  const { busy, error, send } = useSending(closeWindow);
  const [message, setMessage] = useState('');
  const ready = Boolean(db && message.trim());
  const submit = () =>
    ready && send(() => call('connection:add-complaint', { targetDatabaseId: db!, message: message.trim() }));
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
            {t('adminTools.submitComplaint')}
          </Button>
        </>
      }
    >
      <div>
        <span className="yorn-hint">{t('adminTools.complaintAbout')}</span>
        <h2>{name || '—'}</h2>
        <span className="yorn-hint">{t('adminTools.complaintHint')}</span>
      </div>
      <TextArea
        autoFocus
        label={t('adminTools.reason')}
        rows={8}
        maxLength={2000}
        counts
        disabled={busy}
        value={message}
        onChange={setMessage}
      />
      {error && <Notice kind="error">{error}</Notice>}
    </WindowLayout>
  );
}
