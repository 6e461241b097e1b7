import { errorText } from '../../bridge/errors';

export interface Status {
  kind: 'success' | 'error';
  message: string;
}

interface Outcome {
  ok: boolean;
  error?: string | null;
  message?: string | null;
}

export const isEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());

/** What a refusal means in words; `others` explains the codes that nobody foresaw. */
export function explain(outcome: Outcome, known: Record<string, string>, others: (error: string) => string): Status {
  const code = outcome.error ?? '';
  const message = Object.hasOwn(known, code) ? known[code] : others(outcome.message || code);
  return { kind: 'error', message };
}

export const failed = (error: unknown, others: (error: string) => string): Status => ({
  kind: 'error',
  message: others(errorText(error)),
});
