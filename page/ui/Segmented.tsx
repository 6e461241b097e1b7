import './segmented.css';
import { useId } from 'react';
import { classes } from './classes';
import type { Option } from './fields';

interface Props<Value extends string> {
  /** For screen readers. */
  label: string;
  options: readonly Option<NoInfer<Value>>[];
  /** May be none of the options. */
  value: Value;
  disabled?: boolean;
  onChange(value: NoInfer<Value>): void;
}

/** A few choices side by side, one of them on. */
export function Segmented<Value extends string>({ label, options, value, disabled, onChange }: Props<Value>) {
  const name = useId();
  return (
    <div className="yorn-segmented" role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value} className={classes(option.value === value && 'is-on')}>
          <input
            type="radio"
            name={name}
            checked={option.value === value}
            disabled={disabled || option.disabled}
            onChange={() => onChange(option.value)}
          />
          {option.label}
        </label>
      ))}
    </div>
  );
}
