import { fireEvent, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { backEnd } from '../../testing/backEnd';
import { fillIn, press, showInEnglish } from '../../testing/views';
import { holdsDraft } from '../../window/drafts';
import FeatureRequestWindow from './FeatureRequestWindow';
import ProblemReportWindow from './ProblemReportWindow';

const logsBox = () => screen.getByRole<HTMLInputElement>('checkbox');

test('a report needs its logs and an address, and unticks the logs once it has gone out', async () => {
  backEnd.answer('app:send-problem-report', { ok: false, error: 'no_files' });
  showInEnglish(<ProblemReportWindow />);
  await fillIn('What happened?', 'It broke');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Send' }).disabled).toBe(true);
  fireEvent.click(logsBox());
  await fillIn('Email', 'a@b');
  await press('Send');
  await screen.findByText('Please enter a valid email.');
  expect(logsBox().checked).toBe(true);
  await fillIn('Email', ' a@b.c ');
  await press('Send');
  await screen.findByText('No log files found, so the report cannot be sent.');
  expect(logsBox().checked).toBe(false);
  expect(backEnd.sent('app:send-problem-report')).toEqual([
    { description: 'It broke', email: 'a@b.c', attachLogs: true },
  ]);

  backEnd.answer('app:send-problem-report', { ok: false, error: 'server', message: 'too many' });
  fireEvent.click(logsBox());
  await press('Send');
  await screen.findByText(/did not accept the report \(too many\)\. .* the files there are not redacted/);
});

test('a preview leads through all that would go out of the logs, from its end', async () => {
  backEnd.answer('app:preview-problem-report-logs', (from) => ({
    files: [{ name: 'a.log', ...(from ? { content: 'begin', from: 0 } : { content: 'end', from: 6 }), size: 9 }],
  }));
  showInEnglish(<ProblemReportWindow />);
  await press('Show redacted logs');
  await screen.findByDisplayValue('end');
  await press('Load older');
  await screen.findByDisplayValue('begin');
  expect(backEnd.sent('app:preview-problem-report-logs').at(-1)).toEqual({ name: 'a.log', before: 6 });
  expect(screen.queryByRole('button', { name: 'Load older' })).toBeNull();
});

test('a request keeps the name, which no longer waits to be sent, and explains a refusal', async () => {
  showInEnglish(<FeatureRequestWindow />);
  await fillIn('Title', 'More');
  await fillIn('Description', 'Of it');
  await fillIn('Name (optional)', 'Kim');
  backEnd.answer('app:send-feature-request', { ok: false, error: 'full', message: 'too many' });
  await press('Send');
  await screen.findByText(/did not accept your request \(too many\)/);
  backEnd.answer('app:send-feature-request', { ok: true });
  await press('Send');
  await screen.findByText(/^Thanks/);
  expect(screen.getByLabelText<HTMLInputElement>('Title').value).toBe('');
  expect(screen.getByLabelText<HTMLInputElement>('Name (optional)').value).toBe('Kim');
  expect(holdsDraft()).toBe(false);
});
