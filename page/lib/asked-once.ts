import { useEffect, useState } from 'react';

const REMEMBERED = 300;
/** A picture may have eleven million letters. */
const MOST_LETTERS = 64_000_000;
/** A server that was busy or away may have the answer later. */
const FAILURE_STANDS_MS = 60_000;

interface Entry<Answer> {
  done: Promise<unknown>;
  answer?: Answer | null;
  askedAt: number;
}

/**
 * Makes a hook that asks each question once in the life of the page, and one that failed again when it is shown anew
 * a while later. It gives undefined until the answer is there, and null for a failure or without a question. What isn't
 * `wanted` yet is not asked, but shown when it is known.
 */
export function askedOnce<Question, Answer>(ask: (question: Question) => Promise<Answer | null | undefined>) {
  const known = new Map<string, Entry<Answer>>();

  /** The newest ones stay. */
  function makeRoom() {
    let letters = 0;
    for (const [key, { answer }] of [...known].reverse()) {
      if (typeof answer === 'string') letters += answer.length;
      if (answer && letters > MOST_LETTERS) known.delete(key);
    }
  }

  function start(key: string) {
    if (known.size >= REMEMBERED) known.delete(known.keys().next().value!);
    const entry: Entry<Answer> = {
      askedAt: performance.now(),
      done: ask(JSON.parse(key)).then(
        (answer) => {
          entry.answer = answer ?? null;
          makeRoom();
        },
        () => (entry.answer = null),
      ),
    };
    known.set(key, entry);
    return entry;
  }

  function entryFor(key: string) {
    const entry = known.get(key);
    const isOutdated = entry?.answer === null && performance.now() - entry.askedAt > FAILURE_STANDS_MS;
    return entry && !isOutdated ? entry : start(key);
  }

  return function useAnswer(question: Question | null, wanted = true): Answer | null | undefined {
    const key = question === null ? '' : JSON.stringify(question);
    const [last, answered] = useState<{ key: string; answer?: Answer | null }>();
    useEffect(() => {
      if (!key || !wanted) return;
      let isShown = true;
      const entry = entryFor(key);
      void entry.done.then(() => isShown && answered({ key, answer: entry.answer }));
      return () => void (isShown = false);
    }, [key, wanted]);
    if (!key) return null;
    return last?.key === key ? last.answer : known.get(key)?.answer;
  };
}
