// The rows that settings pages are made of. Each keeps its value under a name of the settings storage.
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../i18n';
import { clamp } from '../../lib/numbers';
import { useStoredFlag, useStoredNumber, useStoredText, writeSetting } from '../../lib/settings';
import { Card, Radio, Slider, Switch } from '../../ui';
import { plainLabel, settingKey } from './page';

export function PageIcon({ path, size = 20 }: { path: string; size?: number }) {
  return (
    <svg className="settings-icon" viewBox="0 0 20 20" width={size} height={size} aria-hidden>
      <path d={path} />
    </svg>
  );
}

export function PageHeader({ icon, title, children }: { icon: string; title: string; children: ReactNode }) {
  return (
    <header className="settings-header yorn-row">
      <PageIcon path={icon} size={24} />
      <div>
        <h2>{title}</h2>
        <p className="yorn-hint">{children}</p>
      </div>
    </header>
  );
}

export function Group({ title, description, children }: { title: string; description?: string; children: ReactNode }) {
  return (
    <Card className="settings-group" role="group" aria-label={title} title={title}>
      {description && <p className="yorn-hint settings-group-description">{description}</p>}
      {children}
    </Card>
  );
}

interface Stored<Value> {
  setting: string;
  fallback: Value;
  /** After the value is stored. */
  onChange?(value: Value): void;
}

function storing<Value extends string | number | boolean>({ setting, onChange }: Stored<Value>) {
  return (value: Value) => {
    writeSetting(settingKey(setting), value);
    onChange?.(value);
  };
}

/**
 * For a setting that the back end keeps in a document, since it acts on it. A choice shows at once; when it has been
 * handed in, what is really stored does, so one that couldn't be stored jumps back.
 */
export function useBackEndSetting<T extends object>(
  defaults: T,
  get: () => Promise<Partial<T> | null>,
  set: (change: Partial<T>) => Promise<unknown>,
) {
  const [value, setValue] = useState(defaults);
  const underWay = useRef(0);

  async function refresh() {
    const stored = await get().catch(() => null);
    if (stored && underWay.current === 0) setValue((now) => ({ ...now, ...stored }));
  }
  useEffect(() => void refresh(), []);

  async function change(chosen: Partial<T>) {
    setValue((now) => ({ ...now, ...chosen }));
    underWay.current++;
    await set(chosen).catch((error) => console.warn('[settings] not stored', error));
    if (--underWay.current === 0) await refresh();
  }
  return [value, change] as const;
}

export function SwitchRow({ label, hint, ...stored }: Stored<boolean> & { label: string; hint?: string }) {
  const checked = useStoredFlag(settingKey(stored.setting), stored.fallback);
  return <Switch label={plainLabel(label)} hint={hint} checked={checked} onChange={storing(stored)} />;
}

interface Bounds {
  min?: number;
  max?: number;
  step?: number;
}

interface SliderProps extends Stored<number>, Bounds {
  label: string;
  hint?: string;
  disabled?: boolean;
  format(value: number): string;
  /** The words below both ends of the track. */
  ends?: [string, string];
}

export function SliderRow({ label, hint, disabled, format, ends, min = 0, max = 100, step, ...stored }: SliderProps) {
  const value = clamp(Math.round(useStoredNumber(settingKey(stored.setting), stored.fallback)), min, max);
  return (
    <div className="settings-slider">
      <Slider
        label={plainLabel(label)}
        valueText={format(value)}
        onChange={storing(stored)}
        {...{ value, min, max, step, disabled }}
        hint={
          ends || hint ? (
            <>
              {ends && (
                <span className="settings-slider-ends" aria-hidden>
                  <span>{ends[0]}</span>
                  <span>{ends[1]}</span>
                </span>
              )}
              {hint}
            </>
          ) : undefined
        }
      />
    </div>
  );
}

interface NumberProps extends Stored<number>, Required<Bounds> {
  label: string;
  unit: string;
  disabled?: boolean;
  /** Stored when the field is emptied; else the value stays. */
  whenEmpty?: number;
}

/** While it has the focus it shows what is typed: "-" or "1" may be the beginning of a valid number. */
export function NumberInput({ label, unit, disabled, whenEmpty, min, max, step, ...stored }: NumberProps) {
  const fit = (value: number) => clamp(Number((Math.round(value / step) * step).toFixed(3)), min, max);
  const value = fit(useStoredNumber(settingKey(stored.setting), stored.fallback));
  const [typed, setTyped] = useState<string | null>(null);

  function take(text: string) {
    setTyped(text);
    const next = text.trim() && Number.isFinite(Number(text)) ? fit(Number(text)) : whenEmpty;
    if (next !== undefined) storing(stored)(next);
  }

  return (
    <span className="settings-number yorn-row">
      <input
        className="yorn-input"
        type="number"
        aria-label={`${label} (${unit})`}
        value={typed ?? value}
        onChange={(event) => take(event.target.value)}
        onBlur={() => setTyped(null)}
        {...{ min, max, step, disabled }}
      />
      <span className="yorn-hint">{unit}</span>
    </span>
  );
}

/** A label at the start and any control at the end. */
export function FieldRow({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="settings-row yorn-row">
      <span className="settings-row-label">{label}</span>
      {children}
    </div>
  );
}

/** The first of the values is the default, also for a stored text that is none of them. */
export function useStoredChoice<Value extends string>(setting: string, values: readonly Value[]): Value {
  const stored = useStoredText(settingKey(setting));
  return values.find((value) => value === stored) ?? values[0];
}

/** `choices` gives each value its catalog keys. */
export function RadioRows({ setting, choices }: { setting: string; choices: Record<string, [string, string?]> }) {
  const chosen = useStoredChoice(setting, Object.keys(choices));
  return Object.entries(choices).map(([value, [label, hint]]) => (
    <Radio
      key={value}
      name={setting}
      label={t(label)}
      hint={hint && t(hint)}
      checked={value === chosen}
      onChange={() => writeSetting(settingKey(setting), value)}
    />
  ));
}
