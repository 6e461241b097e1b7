import '../shared/shared.css';
import './reports.css';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { closeWindow, holdWindowOpen, orvaneSend } from '../../bridge';
import { t } from '../../i18n';
import { ADDRESSES } from '../../lib/build';
import { Button, Notice, Spacer, WindowLayout } from '../../ui';
import { useAction } from '../../window/use-action';
import { useWindow } from '../../window/use-window';

interface Props {
  title: string;
  ready: boolean;
  /** What is still missing, beside the buttons. */
  missing?: string;
  privacy: string;
  /** Answers what to say when it has gone out. */
  send(): Promise<string>;
  children: ReactNode;
}

/** A window that sends a text to the makers of the program, and stays open to tell what became of it. */
export function ReportForm({ title, ready, missing, privacy, send, children }: Props) {
  useWindow(title);
  const [sent, setSent] = useState('');
  const { busy, error, run } = useAction();
  useEffect(() => (busy ? holdWindowOpen() : undefined), [busy]);
  const submit = () => run(async () => setSent(await send()));
  // The forms are longer than their windows, and it stands at the end.
  const outcome = useRef<HTMLDivElement>(null);
  useEffect(() => outcome.current?.scrollIntoView({ block: 'nearest' }), [busy, error, sent]);
  return (
    <WindowLayout
      onSubmit={() => ready && submit()}
      footer={
        <>
          {missing && <span className="yorn-hint">{missing}</span>}
          <Spacer />
          <Button disabled={busy} onClick={closeWindow}>
            {t('common.close')}
          </Button>
          <Button type="submit" variant="primary" disabled={busy || !ready}>
            {t('reports.send')}
          </Button>
        </>
      }
    >
      <fieldset className="action-fields" disabled={busy}>
        {children}
      </fieldset>
      <span className="yorn-hint">
        {privacy}{' '}
        <button
          type="button"
          className="report-link"
          onClick={() => orvaneSend('app:open-external', ADDRESSES.privacy)}
        >
          {t('reports.privacyPolicy')}
        </button>
      </span>
      {(busy || error || sent) && (
        <div ref={outcome}>
          <Notice kind="error">{error}</Notice>
          <Notice kind={busy ? 'info' : 'success'}>{busy ? t('reports.sending') : !error && sent}</Notice>
        </div>
      )}
    </WindowLayout>
  );
}
