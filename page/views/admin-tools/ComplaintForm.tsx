import { useState } from 'react';
import { useI18n } from '../../i18n';
import { TextArea } from '../../ui';
import type { ToolProps } from './AdminToolWindow';
import { SendForm } from './SendForm';

export function ComplaintForm({ target: { db, name } }: ToolProps) {
  const { t } = useI18n();
  const [message, setMessage] = useState('');
  return (
    <SendForm
      submitLabel={t('adminTools.submitComplaint')}
      ready={Boolean(db && message.trim())}
      send={(call) => call('connection:add-complaint', { targetDatabaseId: db!, message: message.trim() })}
    >
      {(busy) => (
        <>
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
        </>
      )}
    </SendForm>
  );
}
