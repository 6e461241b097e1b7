import { useState } from 'react';
import { orvaneInvoke } from '../../bridge';
import { t } from '../../i18n';
import { Card, Row, TextArea, TextField } from '../../ui';
import { draftPlace, useForm } from '../../window/drafts';
import { accepted, isEmail } from './outcome';
import { ReportForm } from './ReportForm';

const LONGEST = { title: 160, description: 7800, name: 80, email: 254 };
const EMPTY = { title: '', description: '', name: '', email: '' };

export default function FeatureRequestWindow() {
  // Name and address stay for the next request, and are no longer something that waits to be sent.
  const [empty, setEmpty] = useState(EMPTY);
  const [form, setForm] = useForm(draftPlace(null, 'feature-request'), empty);

  async function send(): Promise<string> {
    if (form.email.trim() && !isEmail(form.email)) throw new Error(t('featureRequest.emailInvalid'));
    await accepted(orvaneInvoke('app:send-feature-request', { ...form, email: form.email.trim() }), {
      known: {
        description_required: t('featureRequest.textRequired'),
        email_invalid: t('featureRequest.emailInvalid'),
        csrf_failed: t('featureRequest.connectionFailed'),
        network: t('featureRequest.connectionFailed'),
      },
      refused: (error) => t('featureRequest.refused', { error }),
      failed: (error) => t('featureRequest.failed', { error }),
    });
    const next = { ...form, title: '', description: '' };
    setEmpty(next);
    setForm(next);
    return t('featureRequest.sent');
  }

  const field = (name: keyof typeof EMPTY) => ({
    name,
    maxLength: LONGEST[name],
    value: form[name],
    onChange: (text: string) => setForm({ [name]: text }),
  });
  return (
    <ReportForm
      title={t('featureRequest.title')}
      ready={form.title.trim() !== '' && form.description.trim() !== ''}
      privacy={t('featureRequest.privacy')}
      send={send}
    >
      <ol className="report-steps">
        <li>{t('featureRequest.step1')}</li>
        <li>{t('featureRequest.step2')}</li>
        <li>{t('infoWindows.feature.step3')}</li>
      </ol>
      <TextField
        autoFocus
        lang="en"
        spellCheck
        label={t('featureRequest.subject')}
        placeholder={t('featureRequest.subjectPlaceholder')}
        hint={`${form.title.length}/${LONGEST.title}`}
        {...field('title')}
      />
      <TextArea
        lang="en"
        spellCheck
        rows={6}
        counts
        label={t('featureRequest.description')}
        placeholder={t('featureRequest.descriptionPlaceholder')}
        {...field('description')}
      />
      <span className="yorn-hint">{t('featureRequest.englishHint')}</span>
      <Card title={t('featureRequest.contact')}>
        <Row>
          <TextField
            label={t('featureRequest.name')}
            placeholder={t('featureRequest.namePlaceholder')}
            {...field('name')}
          />
          <TextField
            label={t('featureRequest.email')}
            placeholder={t('featureRequest.emailPlaceholder')}
            {...field('email')}
          />
        </Row>
      </Card>
    </ReportForm>
  );
}
