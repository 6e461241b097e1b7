import { useMemo, useState } from 'react';

interface State<Fields> {
  /** As the other side has them; nothing before the first answer, and after a failed one. */
  baseline?: Fields;
  typed: Partial<Fields>;
}

const isSame = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other);

/** Those of the fields for which the test holds. */
function only<Fields extends object>(fields: Partial<Fields>, holds: (name: keyof Fields) => boolean): Partial<Fields> {
  return Object.fromEntries(Object.entries(fields).filter(([name]) => holds(name as keyof Fields))) as Partial<Fields>;
}

/**
 * The working copy of an editor. It keeps what the user has typed over every answer that comes later, and knows what
 * to send: only what differs from the other side's.
 */
export function useDraft<Fields extends object>(defaults: Fields) {
  const [{ baseline, typed }, setState] = useState<State<Fields>>({ typed: {} });
  const actions = useMemo(
    () => ({
      set: (typed: Partial<Fields>) => setState((old) => ({ ...old, typed: { ...old.typed, ...typed } })),
      /** The other side's values. They show in every field that the user has not touched. */
      receive: (baseline: Fields) => setState(({ typed }) => ({ baseline, typed })),
      /** After sending: what was typed meanwhile is still to be sent. */
      saved: (sent: Partial<Fields>) =>
        setState(({ baseline, typed }) => ({
          baseline: baseline && { ...baseline, ...sent },
          typed: only(typed, (name) => !(name in sent) || !isSame(typed[name], sent[name])),
        })),
      reset: () => setState({ typed: {} }),
    }),
    [],
  );
  const value: Fields = { ...defaults, ...baseline, ...typed };
  // Without the other side's values, only what the user has typed can be meant to change.
  const changes = only(typed, (name) => !baseline || !isSame(typed[name], baseline[name]));
  return {
    ...actions,
    value,
    baseline,
    changes,
    changed: Object.keys(changes).length > 0,
    isTouched: (name: keyof Fields) => name in typed,
  };
}

export type Draft<Fields extends object> = ReturnType<typeof useDraft<Fields>>;
