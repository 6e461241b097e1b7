import { useMemo, useRef, useState } from 'react';
import { isSame, isSecret, only } from '../lib/compare';

type Typed<Fields> = Partial<Fields>;
/** What the user has typed, and what changes it. */
type Kept<Fields> = readonly [Typed<Fields>, (change: (typed: Typed<Fields>) => Typed<Fields>) => void];

/**
 * The working copy of an editor. It keeps what the user has typed over every answer that comes later, and knows what
 * to send: only what differs from the other side's. With `kept`, what was typed outlives the editor.
 */
export function useDraft<Fields extends object>(defaults: Fields, kept?: Kept<Fields>) {
  /** As the other side has them; nothing before the first answer, and after a failed one. */
  const [baseline, setBaseline] = useState<Fields>();
  const own = useState<Typed<Fields>>({});
  const [typed, setTyped] = kept ?? own;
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
      receive: setBaseline as (baseline: Fields) => void,
      /** After sending: what was typed meanwhile is still to be sent, also when it is what was there before. */
      saved(sent: Typed<Fields>) {
        const before = known.current ?? {};
        setBaseline((baseline) => baseline && { ...baseline, ...only(sent, (name) => !isSecret(name)) });
        setTyped((typed) => ({
          ...only<Fields>(before, (name) => name in sent && !(name in typed)),
          ...only(typed, (name) => !(name in sent) || !isSame(typed[name], sent[name])),
        }));
      },
      /** Gives up what was typed. */
      reset: () => setTyped(() => ({})),
    }),
    [setTyped],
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
