import type { ReactNode } from 'react';
import { closeWindow } from '../../bridge';
import { useI18n } from '../../i18n';
import { Button, Notice, Spacer, WindowLayout } from '../../ui';
import { type ConnectionCall, useWindowConnection } from '../../window/connection';
import { useAct } from './use-tool';

interface Props {
  submitLabel: string;
  ready: boolean;
  send(call: ConnectionCall): Promise<unknown>;
  children(busy: boolean): ReactNode;
}

/** A window that sends one thing and is done. */
export function SendForm({ submitLabel, ready, send, children }: Props) {
  const { t } = useI18n();
  const { call } = useWindowConnection();
  const { busy, error, act } = useAct();
  const submit = async () => {
    if (ready && (await act(() => send(call)))) await closeWindow();
  };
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
            {submitLabel}
          </Button>
        </>
      }
    >
      {children(busy)}
      {error && <Notice kind="error">{error}</Notice>}
    </WindowLayout>
  );
}
