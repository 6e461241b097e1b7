import './reports.css';
import { useState } from 'react';
import { closeWindow, orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import * as ui from '../../ui';
import { useAction } from '../../window/use-action';
import { useDocumentTitle, useEscapeClosesWindow } from '../../window/use-window';
import { explain, failed, isEmail, type Status } from './outcome';
import { PrivacyLine } from './PrivacyLine';

const LONGEST = { description: 7000, email: 254 };

interface LogFile {
  name: string;
  content: string;
}

/** What would go out of the logs. It is fetched once, also when it is hidden and shown again. */
function LogPreview() {
  const { t } = useI18n();
  const [files, setFiles] = useState<LogFile[]>();
  const [shown, setShown] = useState(false);
  const [name, setName] = useState('');
  const { busy, error, run } = useAction();
  const file = files?.find((one) => one.name === name) ?? files?.[0];

  const toggle = () =>
    run(async () => {
      if (!files) setFiles((await orvaneInvoke('app:preview-problem-report-logs')).files);
      setShown(!shown);
    });

  return (
    <>
      <ui.Button className="report-preview" disabled={busy} onClick={toggle}>
        {shown ? t('problemReport.hideLogs') : t('problemReport.showLogs')}
      </ui.Button>
      {error && <ui.Notice kind="error">{t('problemReport.previewFailed', { error })}</ui.Notice>}
      {shown && !file && <span className="yorn-hint">{t('problemReport.noLogs')}</span>}
      {shown && file && (
        <>
          <span className="yorn-hint">{t('problemReport.previewHint')}</span>
          <ui.Row>
            {files!.length > 1 && (
              <ui.Select
                label={t('problemReport.logFile')}
                value={file.name}
                options={files!.map((one) => ({ value: one.name, label: one.name }))}
                onChange={setName}
              />
            )}
            <span className="yorn-hint">{ui.formatBytes(new TextEncoder().encode(file.content).length)}</span>
          </ui.Row>
          <textarea
            className="yorn-input report-log"
            aria-label={file.name}
            rows={10}
            wrap="off"
            readOnly
            value={file.content}
          />
        </>
      )}
    </>
  );
}

export default function ProblemReportWindow() {
  const { t } = useI18n();
  useDocumentTitle(t('problemReport.title'));
  useEscapeClosesWindow();
  const [description, setDescription] = useState('');
  const [email, setEmail] = useState('');
  const [attachLogs, setAttachLogs] = useState(false);
  const [status, setStatus] = useState<Status>();
  const { busy, run } = useAction('', { holdsWindow: true });

  async function post(): Promise<Status> {
    const known = {
      description_required: t('problemReport.descriptionRequired'),
      email_invalid: t('problemReport.emailInvalid'),
      logs_required: t('problemReport.attachHint'),
      no_files: t('problemReport.noFiles'),
      csrf_failed: t('problemReport.connectionFailed'),
      network: t('problemReport.connectionFailed'),
    };
    const others = (error: string) => t('problemReport.serverFailed', { error });
    try {
      const outcome = await orvaneInvoke('app:send-problem-report', { description, email: email.trim(), attachLogs });
      if (!outcome.ok) return explain(outcome, known, others);
      setDescription('');
      return { kind: 'success', message: t('problemReport.sent', { files: (outcome.files ?? []).join(', ') }) };
    } catch (error) {
      return failed(error, others);
    }
  }

  const send = () =>
    run(async () => {
      if (!isEmail(email)) return setStatus({ kind: 'error', message: t('problemReport.emailInvalid') });
      setStatus(undefined);
      setStatus(await post());
      // To be ticked anew for every report that goes out.
      setAttachLogs(false);
    });

  const ready = !busy && description.trim() !== '' && attachLogs;
  return (
    <ui.WindowLayout
      onSubmit={() => ready && send()}
      footer={
        <>
          {!attachLogs && <span className="yorn-hint">{t('problemReport.attachFirst')}</span>}
          <ui.Spacer />
          <ui.Button disabled={busy} onClick={closeWindow}>
            {t('common.close')}
          </ui.Button>
          <ui.Button type="submit" variant="primary" disabled={!ready}>
            {t('reports.send')}
          </ui.Button>
        </>
      }
    >
      <span className="yorn-hint">{t('problemReport.lead')}</span>
      <ui.TextArea
        autoFocus
        label={t('problemReport.description')}
        placeholder={t('problemReport.descriptionPlaceholder')}
        rows={7}
        maxLength={LONGEST.description}
        counts
        disabled={busy}
        value={description}
        onChange={setDescription}
      />
      <ui.TextField
        type="email"
        name="email"
        label={t('problemReport.email')}
        placeholder={t('problemReport.emailPlaceholder')}
        maxLength={LONGEST.email}
        disabled={busy}
        value={email}
        onChange={setEmail}
      />
      <ui.Checkbox
        label={t('problemReport.attach')}
        hint={t('problemReport.attachHint')}
        disabled={busy}
        checked={attachLogs}
        onChange={setAttachLogs}
      />
      <LogPreview />
      <PrivacyLine>{t('problemReport.privacy')}</PrivacyLine>
      {busy && <ui.Notice>{t('reports.sending')}</ui.Notice>}
      {status && !busy && <ui.Notice kind={status.kind}>{status.message}</ui.Notice>}
    </ui.WindowLayout>
  );
}
