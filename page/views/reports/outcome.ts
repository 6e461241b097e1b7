import { errorText } from '../../bridge/errors';

interface Outcome {
  ok: boolean;
  error?: string | null;
  message?: string | null;
}

interface Words {
  /** What refusals mean, by their codes. */
  known: Record<string, string>;
  /** For the codes that nobody foresaw. */
  refused(error: string): string;
  failed(error: string): string;
}

export const isEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());

/** Fails in the report's own words. */
export async function accepted<T extends Outcome>(sending: Promise<T>, { known, refused, failed }: Words): Promise<T> {
  const outcome = await sending.catch((error) => {
    throw new Error(failed(errorText(error)));
  });
  if (outcome.ok) return outcome;
  const code = outcome.error ?? '';
  throw new Error(Object.hasOwn(known, code) ? known[code] : refused(outcome.message || code));
}
