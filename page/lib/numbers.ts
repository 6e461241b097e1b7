export const clamp = (value: number, lowest: number, highest: number) => Math.min(highest, Math.max(lowest, value));

/** Nothing for what isn't wholly a whole number: "1.000" may mean a thousand. */
export const wholeNumberIn = (text: string) => (/^\s*-?\d+\s*$/.test(text) ? Number(text) : undefined);

/** Random base-36 characters, for ids that are made in the page. */
export const randomText = (length: number) => Math.random().toString(36).slice(2).padEnd(length, '0').slice(0, length);

/** The same choice for the same text, in every window and on every day. */
export function pickBySeed<T>(choices: readonly T[], seed: string): T {
  let hash = 0;
  for (let at = 0; at < seed.length; at++) hash = (Math.imul(hash, 31) + seed.charCodeAt(at)) | 0;
  return choices[Math.abs(hash) % choices.length];
}

export const newId = (prefix: string) => `${prefix}-${Date.now().toString(36)}-${randomText(6)}`;
