import './reports.css';
import { useState } from 'react';
import { closeWindow, orvaneInvoke } from '../../bridge';
import { useI18n } from '../../i18n';
import * as ui from '../../ui';
import { useAction } from '../../window/use-action';
import { useDocumentTitle, useEscapeClosesWindow } from '../../window/use-window';
import { explain, failed, isEmail, type Status } from './outcome';
import { PrivacyLine } from './PrivacyLine';

const LONGEST = { title: 160, description: 7800, name: 80, email: 254 };
const EMPTY = { title: '', description: '', name: '', email: '' };

export default function FeatureRequestWindow() {
  const { t } = useI18n();
  useDocumentTitle(t('featureRequest.title'));
  useEscapeClosesWindow();
  const [form, setForm] = useState(EMPTY);
  const [status, setStatus] = useState<Status>();
  const { busy, run } = useAction('', { holdsWindow: true });
  const ready = !busy && form.title.trim() !== '' && form.description.trim() !== '';

  async function post(): Promise<Status> {
    const known = {
      description_required: t('featureRequest.textRequired'),
      email_invalid: t('featureRequest.emailInvalid'),
      csrf_failed: t('featureRequest.connectionFailed'),
      network: t('featureRequest.connectionFailed'),
    };
    try {
      const outcome = await orvaneInvoke('app:send-feature-request', { ...form, email: form.email.trim() });
      if (!outcome.ok) return explain(outcome, known, (error) => t('featureRequest.refused', { error }));
      setForm({ ...form, title: '', description: '' });
      return { kind: 'success', message: t('featureRequest.sent') };
    } catch (error) {
      return failed(error, (text) => t('featureRequest.failed', { error: text }));
    }
  }

  const send = () =>
    run(async () => {
      if (form.email.trim() && !isEmail(form.email))
        return setStatus({ kind: 'error', message: t('featureRequest.emailInvalid') });
      setStatus(undefined);
      setStatus(await post());
    });

  const field = (name: keyof typeof EMPTY) => ({
    name,
    maxLength: LONGEST[name],
    disabled: busy,
    value: form[name],
    onChange: (text: string) => setForm((old) => ({ ...old, [name]: text })),
  });
  return (
    <ui.WindowLayout
      onSubmit={() => ready && send()}
      footer={
        <>
          <ui.Button disabled={busy} onClick={closeWindow}>
            {t('common.close')}
          </ui.Button>
          <ui.Button type="submit" variant="primary" disabled={!ready}>
            {t('reports.send')}
          </ui.Button>
        </>
      }
    >
      <ol className="report-steps">
        <li>{t('featureRequest.step1')}</li>
        <li>{t('featureRequest.step2')}</li>
        <li>{t('infoWindows.feature.step3')}</li>
      </ol>
      <ui.TextField
        autoFocus
        lang="en"
        spellCheck
        label={t('featureRequest.subject')}
        placeholder={t('featureRequest.subjectPlaceholder')}
        hint={`${form.title.length}/${LONGEST.title}`}
        {...field('title')}
      />
      <ui.TextArea
        lang="en"
        spellCheck
        rows={6}
        counts
        label={t('featureRequest.description')}
        placeholder={t('featureRequest.descriptionPlaceholder')}
        {...field('description')}
      />
      <span className="yorn-hint">{t('featureRequest.englishHint')}</span>
      <ui.Card title={t('featureRequest.contact')}>
        <ui.Row>
          <ui.TextField
            label={t('featureRequest.name')}
            placeholder={t('featureRequest.namePlaceholder')}
            {...field('name')}
          />
          <ui.TextField
            label={t('featureRequest.email')}
            placeholder={t('featureRequest.emailPlaceholder')}
            {...field('email')}
          />
        </ui.Row>
      </ui.Card>
      <PrivacyLine>{t('featureRequest.privacy')}</PrivacyLine>
      {busy && <ui.Notice>{t('reports.sending')}</ui.Notice>}
      {status && !busy && <ui.Notice kind={status.kind}>{status.message}</ui.Notice>}
    </ui.WindowLayout>
  );
}
