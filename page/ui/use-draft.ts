import { useMemo, useRef } from 'react';
import { flushSync } from 'react-dom';
import { isSame, isSecret, only } from '../lib/compare';

type Typed<Fields> = Partial<Fields>;
/** As the other side has them; nothing before the first answer, and after a failed one. */
type Baseline<Fields> = Typed<Fields> | undefined;
/** What the user has typed, what changes it, and the values in whose place it was typed. */
type Kept<Fields> = readonly [
  typed: Typed<Fields>,
  set: (change: (typed: Typed<Fields>) => Typed<Fields>) => void,
  over?: unknown,
];

/**
 * The working copy of an editor. It keeps what the user has typed over every answer that comes later, and knows what
 * to send: only what differs from the other side's.
 */
export function useDraft<Fields extends object>(
  defaults: Fields,
  [baseline, setBaseline]: readonly [Baseline<Fields>, (baseline: Baseline<Fields>) => void],
  [typed, setTyped, over]: Kept<Fields>,
) {
  const known = useRef(baseline);
  known.current = baseline;
  const actions = useMemo(
    () => ({
      set: (more: Typed<Fields>) =>
        setTyped((typed) => {
          const next = { ...typed, ...more };
          const old = known.current;
          return old ? only(next, (name) => !isSame(next[name], old[name])) : next;
        }),
      /** The other side's values. They show in every field that the user has not touched. */
      receive: setBaseline,
      /** The other side has these now. Drawn at once, or the old ones would show for a moment when the form lets go of them. */
      saved: (sent: Typed<Fields>) =>
        flushSync(() => setBaseline(known.current && { ...known.current, ...only(sent, (name) => !isSecret(name)) })),
    }),
    [setBaseline, setTyped],
  );
  const value: Fields = { ...defaults, ...baseline, ...typed };
  // Without the other side's values, only what the user has typed can be meant to change.
  const changes = only(typed, (name) => !baseline || !isSame(typed[name], baseline[name]));
  return {
    ...actions,
    value,
    baseline,
    /** What stood there when the user began to type. */
    before: { ...baseline, ...Object(over) } as Typed<Fields>,
    changes,
    changed: Object.keys(changes).length > 0,
    isTouched: (name: keyof Fields) => name in typed,
  };
}

export type Draft<Fields extends object> = ReturnType<typeof useDraft<Fields>>;
