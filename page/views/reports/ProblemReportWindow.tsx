import { useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { t } from '../../i18n';
import * as ui from '../../ui';
import { draftPlace, useForm } from '../../window/drafts';
import { useAction } from '../../window/use-action';
import { accepted, isEmail } from './outcome';
import { ReportForm } from './ReportForm';

const LONGEST = { description: 7000, email: 254 };

interface LogFile {
  name: string;
  /** A piece of a long one, at first its end. */
  content: string;
  from: number;
  /** Of all that would go out. */
  size: number;
}

/** What would go out of the logs at the moment. */
function LogPreview() {
  const [files, setFiles] = useState<LogFile[]>();
  const [shown, setShown] = useState(false);
  const [name, setName] = useState('');
  const { busy, error, run } = useAction();
  const file = files?.find((one) => one.name === name) ?? files?.[0];

  const load = async (before?: { name: string; before: number }) =>
    setFiles((await orvaneInvoke('app:preview-problem-report-logs', before)).files);
  const toggle = () =>
    run(async () => {
      if (!shown) await load();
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
            <span className="yorn-hint">{ui.formatBytes(file.size)}</span>
            {file.from > 0 && (
              <ui.Button disabled={busy} onClick={() => run(() => load({ name: file.name, before: file.from }))}>
                {t('adminTools.loadOlder')}
              </ui.Button>
            )}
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
  const [description, setDescription] = useForm<string>(draftPlace(null, 'problem-report'), '');
  // The address stays for the next report, and is no longer something that waits to be sent.
  const [sentEmail, setSentEmail] = useState('');
  const [email, setEmail] = useForm(draftPlace(null, 'problem-report', 'email'), sentEmail);
  const [attachLogs, setAttachLogs] = useState(false);

  async function send(): Promise<string> {
    if (!isEmail(email)) throw new Error(t('problemReport.emailInvalid'));
    // The back end has opened the form and the folder then.
    const byHand = (why: string) => `${why} ${t('problemReport.byHand')}`;
    const known = {
      description_required: t('problemReport.descriptionRequired'),
      email_invalid: t('problemReport.emailInvalid'),
      logs_required: t('problemReport.attachHint'),
      no_files: t('problemReport.noFiles'),
      csrf_failed: byHand(t('problemReport.connectionFailed')),
      network: byHand(t('problemReport.connectionFailed')),
    };
    const failed = (error: string) => t('problemReport.serverFailed', { error });
    const refused = (error: string) => byHand(failed(error));
    const report = { description, email: email.trim(), attachLogs };
    try {
      const { files } = await accepted(orvaneInvoke('app:send-problem-report', report), { known, refused, failed });
      setDescription('');
      setSentEmail(email);
      return t('problemReport.sent', { files: (files ?? []).join(', ') });
    } finally {
      // To be ticked anew for every report that goes out.
      setAttachLogs(false);
    }
  }

  return (
    <ReportForm
      title={t('problemReport.title')}
      ready={description.trim() !== '' && attachLogs}
      missing={attachLogs ? undefined : t('problemReport.attachFirst')}
      privacy={t('problemReport.privacy')}
      send={send}
    >
      <span className="yorn-hint">{t('problemReport.lead')}</span>
      <ui.TextArea
        autoFocus
        label={t('problemReport.description')}
        placeholder={t('problemReport.descriptionPlaceholder')}
        rows={7}
        maxLength={LONGEST.description}
        counts
        value={description}
        onChange={setDescription}
      />
      <ui.TextField
        type="email"
        name="email"
        label={t('problemReport.email')}
        placeholder={t('problemReport.emailPlaceholder')}
        maxLength={LONGEST.email}
        value={email}
        onChange={setEmail}
      />
      <ui.Checkbox
        label={t('problemReport.attach')}
        hint={t('problemReport.attachHint')}
        checked={attachLogs}
        onChange={setAttachLogs}
      />
      <LogPreview />
    </ReportForm>
  );
}
