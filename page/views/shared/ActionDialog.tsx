import './shared.css';
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { FormButtons, Notice } from '../../ui';
import { Modal } from '../../ui/Modal';
import { giveUp } from '../../window/drafts';
import { useAction } from '../../window/use-action';
import { NotSentYet } from './NotSentYet';

interface Props {
  title: string;
  icon?: string;
  confirmLabel: string;
  danger?: boolean;
  ready?: boolean;
  /** Shown for a failure that has no text of its own. */
  failureText: string;
  act(): Promise<unknown>;
  onClose(): void;
  /** It has worked: what was typed has served. */
  onDone?(): void;
  /** What the log keeps when it fails after the dialog has gone with its server. */
  written: string;
  /** Why it can't be done any more. */
  obstacle?: string;
  children: ReactNode;
}

/** A form that sends one command: it can't be changed meanwhile, and stays as it is when that fails. */
export function ActionDialog({
  title,
  icon,
  confirmLabel,
  danger,
  ready = true,
  failureText,
  act,
  onClose,
  onDone,
  written,
  obstacle,
  children,
}: Props) {
  const fields = useRef<HTMLFieldSetElement>(null);
  const { busy, error, run } = useAction('', { about: `${failureText} ${written}` });

  // Disabling the fields took the focus from them. Who types on at once must not lose a letter.
  useLayoutEffect(() => {
    const first = error ? fields.current?.querySelector('input') : undefined;
    first?.focus();
    first?.select();
  }, [error]);

  const mayAct = ready && !obstacle;
  async function submit() {
    const isDone = mayAct && (await run(() => act().then(onDone), failureText));
    if (isDone && fields.current) onClose(); // else another one may be open by now
  }
  /** What is under way goes on: its failure goes to the log, and what was written waits until it has worked. */
  const cancel = () => {
    if (!busy) giveUp();
    onClose();
  };

  return (
    <Modal
      title={title}
      icon={icon}
      onClose={cancel}
      onSubmit={submit}
      footer={
        <FormButtons label={busy ? '…' : confirmLabel} ready={mayAct && !busy} onCancel={cancel} danger={danger} />
      }
    >
      <NotSentYet />
      <fieldset ref={fields} className="action-fields" disabled={busy}>
        {children}
      </fieldset>
      <Notice kind="error">{error}</Notice>
      {obstacle && !busy && !error && <Notice kind="warn">{obstacle}</Notice>}
    </Modal>
  );
}
