import {
  type CSSProperties,
  forwardRef,
  type InputHTMLAttributes,
  type ReactNode,
  type SelectHTMLAttributes,
  type TextareaHTMLAttributes,
  useId,
} from 'react';
import { t } from '../i18n';
import { Button } from './Button';
import { classes } from './classes';
import './controls.css';
import { SecretInput } from './SecretInput';

interface Labelled {
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  /** For the whole row; all other attributes go to the control. */
  className?: string;
}

/** Controls hand over their new value, not an event. */
type Control<Attributes, Value> = Labelled &
  Omit<Attributes, 'value' | 'onChange'> & { value: Value; onChange(value: Value): void };

interface Wiring {
  id: string;
  'aria-describedby'?: string;
  'aria-invalid'?: true;
}

/** A label above any control, a hint or an error below it. The control spreads the wiring it is given. */
export function Field({ label, hint, error, className, children }: Labelled & { children(wiring: Wiring): ReactNode }) {
  const id = useId();
  const note = error || hint;
  return (
    <div className={classes('yorn-field', className)}>
      <label className="yorn-field-label" htmlFor={id}>
        {label}
      </label>
      {children({ id, 'aria-describedby': note ? `${id}-note` : undefined, 'aria-invalid': error ? true : undefined })}
      {note && (
        <div id={`${id}-note`} className={error ? 'yorn-error' : 'yorn-hint'} role={error ? 'alert' : undefined}>
          {note}
        </div>
      )}
    </div>
  );
}

type TextFieldProps = Omit<Control<InputHTMLAttributes<HTMLInputElement>, string>, 'value'> & {
  /** Null for a password that was typed and not kept: until somebody says what it is, its form isn't handed in. */
  value: string | null;
};

export const TextField = forwardRef<HTMLInputElement, TextFieldProps>(
  ({ label, hint, error, className, value, onChange, ...rest }, ref) => (
    <Field {...{ label, hint, className }} error={value === null ? <NotKept onEmpty={() => onChange('')} /> : error}>
      {(wiring) => (
        <SecretInput
          ref={ref}
          className="yorn-input"
          spellCheck={false}
          autoComplete="off"
          data-unclear={value === null || undefined}
          value={value ?? ''}
          onChange={(event) => onChange(event.target.value)}
          {...wiring}
          {...rest}
        />
      )}
    </Field>
  ),
);

function NotKept({ onEmpty }: { onEmpty(): void }) {
  return (
    <>
      {t('common.passwordNotKept')} <Button onClick={onEmpty}>{t('common.leaveEmpty')}</Button>
    </>
  );
}

type TextAreaProps = Control<TextareaHTMLAttributes<HTMLTextAreaElement>, string> & {
  /** Says below how much of `maxLength` is used. */
  counts?: boolean;
};

/** Whoever comes back to what they had written goes on behind it. */
const beginAtEnd = (field: HTMLTextAreaElement | null) =>
  field?.setSelectionRange(field.value.length, field.value.length);

export const TextArea = ({ label, hint, error, className, counts, onChange, ...rest }: TextAreaProps) => (
  <Field {...{ label, error, className }} hint={counts ? `${rest.value.length}/${rest.maxLength}` : hint}>
    {(wiring) => (
      <textarea
        ref={beginAtEnd}
        className="yorn-input"
        onChange={(event) => onChange(event.target.value)}
        {...wiring}
        {...rest}
      />
    )}
  </Field>
);

export interface Option<Value extends string = string> {
  value: Value;
  label: string;
  disabled?: boolean;
}

type SelectProps<Value extends string> = Control<SelectHTMLAttributes<HTMLSelectElement>, Value> & {
  options: readonly Option<Value>[];
  /** For what may vanish after it was chosen: it is to be chosen again. A list of one is still to come. */
  mayGo?: boolean;
};

export function Select<Value extends string>({
  label,
  hint,
  error,
  className,
  options,
  mayGo,
  onChange,
  ...rest
}: SelectProps<Value>) {
  const isGone = mayGo && options.length > 1 && !options.some(({ value }) => value === rest.value);
  return (
    <Field {...{ label, hint, className }} error={isGone ? t('common.choiceGone') : error}>
      {(wiring) => (
        <select
          className="yorn-input"
          data-unclear={isGone || undefined}
          onChange={(event) => onChange(event.target.value as Value)}
          {...wiring}
          {...rest}
        >
          {isGone && <option value={rest.value} hidden />}
          {options.map((option) => (
            <option key={option.value} value={option.value} disabled={option.disabled}>
              {option.label}
            </option>
          ))}
        </select>
      )}
    </Field>
  );
}

type ChoiceProps = Omit<Labelled, 'error'> &
  Omit<InputHTMLAttributes<HTMLInputElement>, 'onChange'> & { checked: boolean; onChange(checked: boolean): void };

function Choice({ label, hint, className, onChange, ...rest }: ChoiceProps) {
  const id = useId();
  return (
    <label className={classes('yorn-choice', rest.checked && 'is-on', className)}>
      <input
        aria-labelledby={id}
        aria-describedby={hint ? `${id}-hint` : undefined}
        onChange={(event) => onChange(event.target.checked)}
        {...rest}
      />
      <span className="yorn-choice-text">
        <span id={id} className="yorn-choice-label">
          {label}
        </span>
        {hint && (
          <span id={`${id}-hint`} className="yorn-hint">
            {hint}
          </span>
        )}
      </span>
    </label>
  );
}

export const Checkbox = (props: ChoiceProps) => <Choice type="checkbox" {...props} />;

/** Those of one `name` form a group. */
export const Radio = (props: ChoiceProps & { name: string }) => <Choice type="radio" {...props} />;

/** A row with the label at its start and the switch at its end. */
export const Switch = (props: ChoiceProps) => (
  <Choice type="checkbox" role="switch" {...props} className={classes('yorn-switch', props.className)} />
);

type RangeProps = Omit<InputHTMLAttributes<HTMLInputElement>, 'value' | 'onChange' | 'min' | 'max'> & {
  value: number;
  min?: number;
  max?: number;
  onChange(value: number): void;
};

/** The bare track; give it an `aria-label`. */
export function Range({ value, min = 0, max = 100, className, onChange, ...rest }: RangeProps) {
  return (
    <input
      type="range"
      className={classes('yorn-range', className)}
      style={{ '--fill': `${((value - min) / (max - min || 1)) * 100}%` } as CSSProperties}
      onChange={(event) => onChange(event.target.valueAsNumber)}
      {...{ value, min, max }}
      {...rest}
    />
  );
}

/** A labelled track; `valueText` is the value with its unit. */
export function Slider({
  label,
  hint,
  error,
  className,
  valueText,
  ...rest
}: Labelled & RangeProps & { valueText?: string }) {
  return (
    <Field {...{ label, hint, error }} className={classes('yorn-slider', className)}>
      {(wiring) => (
        <>
          <span className="yorn-slider-value" aria-hidden>
            {valueText ?? rest.value}
          </span>
          <Range aria-valuetext={valueText} {...wiring} {...rest} />
        </>
      )}
    </Field>
  );
}
