import './shared.css';
import { type ReactNode, useEffect, useRef } from 'react';
import { useI18n } from '../../i18n';
import { Button, Notice } from '../../ui';
import { Modal } from '../../ui/Modal';
import { useAction } from '../../window/use-action';

interface Props {
  title: string;
  icon: string;
  confirmLabel: string;
  danger?: boolean;
  ready?: boolean;
  /** Shown for a failure that has no text of its own. */
  failureText: string;
  act(): Promise<unknown>;
  onClose(): void;
  children: ReactNode;
}

/** A form that sends one command: it can't be changed or closed meanwhile, and stays as it is when that fails. */
export function ActionDialog({
  title,
  icon,
  confirmLabel,
  danger,
  ready = true,
  failureText,
  act,
  onClose,
  children,
}: Props) {
  const { t } = useI18n();
  const fields = useRef<HTMLFieldSetElement>(null);
  const { busy, error, run } = useAction();

  // Disabling the fields took the focus from them.
  useEffect(() => {
    const first = error ? fields.current?.querySelector('input') : undefined;
    first?.focus();
    first?.select();
  }, [error]);

  const submit = () => ready && run(act, failureText);

  return (
    <Modal
      title={title}
      icon={icon}
      onClose={() => busy || onClose()}
      onSubmit={submit}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" variant={danger ? 'danger' : 'primary'} disabled={busy || !ready}>
            {busy ? '…' : confirmLabel}
          </Button>
        </>
      }
    >
      <fieldset ref={fields} className="action-fields" disabled={busy}>
        {children}
      </fieldset>
      {error && <Notice kind="error">{error}</Notice>}
    </Modal>
  );
}
