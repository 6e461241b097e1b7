import '../shared/shared.css';
import './reports.css';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { closeWindow } from '../../bridge';
import { useI18n } from '../../i18n';
import { Button, Notice, Spacer, WindowLayout } from '../../ui';
import { useAction } from '../../window/use-action';
import { useWindow } from '../../window/use-window';
import type { Status } from './outcome';
import { PrivacyLine } from './PrivacyLine';

interface Props {
  title: string;
  ready: boolean;
  /** What is still missing, beside the buttons. */
  missing?: string;
  privacy: string;
  send(): Promise<Status>;
  children: ReactNode;
}

/** A window that sends a text to the makers of the program, and stays open to tell what became of it. */
export function ReportForm({ title, ready, missing, privacy, send, children }: Props) {
  const { t } = useI18n();
  useWindow(title);
  const [status, setStatus] = useState<Status>();
  const { busy, run } = useAction('', { holdsWindow: true });
  const submit = () => run(async () => setStatus(await send()));
  // The forms are longer than their windows, and it stands at the end.
  const outcome = useRef<HTMLDivElement>(null);
  useEffect(() => outcome.current?.scrollIntoView({ block: 'nearest' }), [busy, status]);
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
      <PrivacyLine>{privacy}</PrivacyLine>
      {(busy || status) && (
        <div ref={outcome}>
          {busy ? <Notice>{t('reports.sending')}</Notice> : <Notice kind={status!.kind}>{status!.message}</Notice>}
        </div>
      )}
    </WindowLayout>
  );
}
