// Fields for numbers and spans of time.
import './numbers.css';
import { type InputHTMLAttributes, type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../i18n';
import { clamp, wholeNumberIn } from '../lib/numbers';
import { Field } from './fields';
import { Segmented } from './Segmented';
import { formatDuration } from './amounts';

interface NumberProps extends Omit<InputHTMLAttributes<HTMLInputElement>, 'value' | 'onChange' | 'min' | 'max'> {
  label: string;
  hint?: ReactNode;
  value: number;
  min?: number;
  max?: number;
  /** Also parts of a whole. */
  fractions?: boolean;
  /** What an emptied field means. */
  whenEmpty?: number;
  /** Behind the field. */
  unit?: ReactNode;
  onChange(value: number): void;
}

/**
 * While it is typed in, it shows what is typed and hands on what is a valid number; on leaving, the rest is put right.
 * An emptied field keeps the value that it had, unless `whenEmpty` says more.
 */
export function NumberField({
  label,
  hint,
  className,
  value,
  min = 0,
  max = Number.MAX_SAFE_INTEGER,
  fractions,
  whenEmpty,
  unit,
  onChange,
  ...rest
}: NumberProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const [isMarked, setMarked] = useState(false);
  const atFocus = useRef(value);
  const field = useRef<HTMLInputElement>(null);
  // Another value from elsewhere takes the place of what was typed.
  useEffect(() => {
    if (field.current === document.activeElement) return;
    setTyped(null);
    setMarked(false);
  }, [value]);

  /** "1.000" may mean a thousand, and with "-5" taken for 0 a ban would last for ever. */
  function isUnclear({ value: text, validity }: HTMLInputElement): boolean {
    if (validity.badInput) return true;
    const isWhole = fractions || !text.trim() || wholeNumberIn(text) !== undefined;
    return !isWhole || (min >= 0 && text.trim().startsWith('-'));
  }

  /** Nothing when it means none: deleted letter by letter, 300 was 3 a moment ago. */
  const numberIn = (input: HTMLInputElement) =>
    isUnclear(input) ? undefined : input.value.trim() ? Number(input.value) : whenEmpty;

  function take(input: HTMLInputElement): void {
    setTyped(input.value);
    setMarked(false);
    const number = numberIn(input) ?? atFocus.current;
    const isValid = number === atFocus.current || (number >= min && number <= max);
    if (isValid && number !== value) onChange(number);
  }

  function settle(input: HTMLInputElement): void {
    if (isUnclear(input)) return setMarked(true);
    const number = typed === null ? undefined : numberIn(input);
    if (number !== undefined && clamp(number, min, max) !== value) onChange(clamp(number, min, max));
    setTyped(null);
  }

  return (
    <Field {...{ label, hint, className }} error={isMarked && t('common.needsNumber')}>
      {(wiring) => (
        <span className="yorn-number">
          <input
            ref={field}
            className="yorn-input"
            type="number"
            data-unclear={isMarked || undefined}
            value={typed ?? value}
            onChange={(event) => take(event.target)}
            onFocus={() => (atFocus.current = value)}
            onBlur={(event) => settle(event.target)}
            onKeyDown={(event: KeyboardEvent<HTMLInputElement>) => event.key === 'Enter' && settle(event.currentTarget)}
            step={fractions ? 'any' : 1}
            {...{ min, max }}
            {...wiring}
            {...rest}
          />
          {unit && <span className="yorn-hint">{unit}</span>}
        </span>
      )}
    </Field>
  );
}

interface DurationProps {
  label: string;
  /** In seconds. */
  value: number;
  /** The usual spans with their names, offered below the field. */
  choices: readonly (readonly [seconds: number, name: string])[];
  /** What 0 means, such as "permanent". */
  zero?: string;
  onChange(seconds: number): void;
}

export function DurationField({ label, value, choices, zero, onChange }: DurationProps) {
  const written = (seconds: number) => (seconds === 0 && zero ? zero : formatDuration(seconds));
  return (
    <div className="yorn-duration">
      <NumberField {...{ label, value, onChange }} unit={`${t('common.seconds')} · ${written(value)}`} />
      <Segmented
        label={label}
        options={choices.map(([seconds, name]) => ({ value: String(seconds), label: name }))}
        value={String(value)}
        onChange={(seconds) => onChange(Number(seconds))}
      />
    </div>
  );
}
