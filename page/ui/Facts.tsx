import './facts.css';
import type { ReactNode } from 'react';
import { t } from '../i18n';
import { IconButton } from './Button';
import { classes } from './classes';
import { LineIcon } from './LineIcon';
import { useMoment } from './use-moment';

interface CopyProps {
  /** A function where making it is work. */
  text: string | (() => string);
  label?: string;
  disabled?: boolean;
  onCopied?(): void;
  /** The clipboard takes no text. */
  onRefused?(): void;
}

/** Shows a tick for a moment once the text is in the clipboard. */
export function CopyButton({ text, label, disabled, onCopied, onRefused }: CopyProps) {
  const [copied, showCopied] = useMoment();
  function done() {
    showCopied();
    onCopied?.();
  }
  const copy = () =>
    navigator.clipboard.writeText(typeof text === 'string' ? text : text()).then(done, () => onRefused?.());
  return (
    <IconButton className="yorn-copy" label={label ?? t('common.copy')} disabled={disabled} onClick={copy}>
      <LineIcon name={copied ? 'check' : 'copy'} />
    </IconButton>
  );
}

export interface Fact {
  label: string;
  value: ReactNode;
  /** For ids and addresses. */
  code?: boolean;
  /** Gives it a button that copies this text. */
  copy?: string | CopyProps;
}

/** What is known of something, line by line. Facts without a value are left out. */
export function Facts({ facts }: { facts: readonly (Fact | false | null | undefined)[] }) {
  return (
    <dl className="yorn-facts">
      {facts.map(
        (fact) =>
          fact &&
          fact.value !== undefined &&
          fact.value !== '' && (
            <div key={fact.label}>
              <dt>{fact.label}</dt>
              <dd className={classes(fact.code && 'is-code')} dir="auto">
                {fact.value}
              </dd>
              {fact.copy && <CopyButton {...(typeof fact.copy === 'string' ? { text: fact.copy } : fact.copy)} />}
            </div>
          ),
      )}
    </dl>
  );
}

/** How far something has come, from 0 to 1. */
export function ProgressBar({ value, label }: { value: number; label: string }) {
  const percent = Math.round(Math.min(Math.max(value, 0), 1) * 100);
  return (
    <div
      className="yorn-progress"
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent}
      aria-valuemin={0}
      aria-valuemax={100}
    >
      <span style={{ width: `${percent}%` }} />
    </div>
  );
}
