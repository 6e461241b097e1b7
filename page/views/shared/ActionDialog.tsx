import './shared.css';
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import type { Asked } from '../../contract';
import { titleHere } from '../../store/access';
import { FormButtons, Notice } from '../../ui';
import { Modal } from '../../ui/Modal';
import { giveUp } from '../../window/drafts';
import { useAction } from '../../window/use-action';
import { hasRoute } from '../../window/windows';
import { NotSentYet } from './NotSentYet';

interface Props {
  title: string;
  icon?: string;
  confirmLabel: string;
  danger?: boolean;
  ready?: boolean;
  /** Shown for a failure that has no text of its own. */
  failureText: string;
  /** Names the form, by what it gets, in each call that changes something. */
  act(asked: Asked): Promise<unknown>;
  onClose(): void;
  /** Where what is typed is kept. */
  place?: string;
  /** What the log says it was about when the dialog is closed before it has ended. */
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
  place,
  written,
  obstacle,
  children,
}: Props) {
  const fields = useRef<HTMLFieldSetElement>(null);
  const { busy, isSent, error, run, takeBack, leave } = useAction('', {
    about: `${titleHere(title)}: ${written}`,
    place,
    holdsWindow: hasRoute(),
  });

  // Disabling the fields took the focus from them. Who types on at once must not lose a letter.
  useLayoutEffect(() => {
    const first = error ? fields.current?.querySelector('input') : undefined;
    first?.focus();
    first?.select();
  }, [error]);

  const mayAct = ready && !obstacle;
  async function submit() {
    if (mayAct && (await run(act, failureText))) await leave(onClose);
  }
  function close() {
    giveUp();
    return leave(onClose);
  }
  const cancel = async () => (await takeBack()) && close();

  return (
    <Modal
      title={title}
      icon={icon}
      onClose={close}
      onCancel={cancel}
      onSubmit={submit}
      footer={
        <FormButtons
          label={busy ? '…' : confirmLabel}
          busy={busy}
          isSent={isSent}
          ready={mayAct}
          onCancel={cancel}
          danger={danger}
        />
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
