import '../shared/shared.css';
import type { ReactNode } from 'react';
import { cancelWindow } from '../../bridge';
import type { Asked } from '../../contract';
import { FormButtons, Notice, WindowLayout } from '../../ui';
import { type ConnectionCall, useWindowConnection } from '../../window/connection';
import { useSending } from '../../window/use-sending';
import { savedHere } from './use-tool';

interface Props {
  /** Above the name of the person whom it is about. */
  label: string;
  name?: string;
  hint?: string;
  submitLabel: string;
  ready: boolean;
  send(call: ConnectionCall, asked: Asked): Promise<unknown>;
  /** Where what is written is kept. */
  place: string;
  children: ReactNode;
}

/** A window that sends one thing about somebody and is done. */
export function SendForm({ label, name, hint, submitLabel, ready, send, place, children }: Props) {
  const { call, connected } = useWindowConnection();
  const sending = useSending({ place, about: name });
  const { busy, isSent, error } = sending;
  const submit = () =>
    ready &&
    connected &&
    sending.send(async (asked) => {
      const logSaved = savedHere();
      await send(call, asked);
      logSaved();
    });
  return (
    <WindowLayout
      className="admin-form"
      onSubmit={submit}
      footer={
        <FormButtons
          label={submitLabel}
          busy={busy}
          isSent={isSent}
          ready={ready && connected}
          onCancel={cancelWindow}
        />
      }
    >
      <div>
        <span className="yorn-hint">{label}</span>
        <h2>{name || '—'}</h2>
        {hint && <span className="yorn-hint">{hint}</span>}
      </div>
      <fieldset className="action-fields" disabled={busy}>
        {children}
      </fieldset>
      <Notice kind="error">{error}</Notice>
    </WindowLayout>
  );
}
