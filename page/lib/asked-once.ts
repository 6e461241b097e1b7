import { useEffect, useState } from 'react';

const REMEMBERED = 300;

interface Entry<Answer> {
  done: Promise<unknown>;
  answer?: Answer | null;
}

/**
 * Makes a hook that asks each question once in the life of the page. It gives undefined until the answer is there,
 * and null for a failure or without a question.
 */
export function askedOnce<Question, Answer>(ask: (question: Question) => Promise<Answer | null | undefined>) {
  const known = new Map<string, Entry<Answer>>();

  function start(key: string) {
    if (known.size >= REMEMBERED) known.delete(known.keys().next().value!);
    const entry: Entry<Answer> = {
      done: ask(JSON.parse(key)).then(
        (answer) => (entry.answer = answer ?? null),
        () => (entry.answer = null),
      ),
    };
    known.set(key, entry);
    return entry;
  }

  return function useAnswer(question: Question | null): Answer | null | undefined {
    const key = question === null ? '' : JSON.stringify(question);
    const [last, answered] = useState<{ key: string; answer?: Answer | null }>();
    useEffect(() => {
      if (!key) return;
      let wanted = true;
      const entry = known.get(key) ?? start(key);
      void entry.done.then(() => wanted && answered({ key, answer: entry.answer }));
      return () => void (wanted = false);
    }, [key]);
    if (!key) return null;
    return last?.key === key ? last.answer : known.get(key)?.answer;
  };
}
