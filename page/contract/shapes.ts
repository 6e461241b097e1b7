// The words in which the areas write their schemas.
import { z } from 'zod';

export const text = z.string();
export const filled = text.min(1);
export const flag = z.boolean();
export const number = z.number();
export const integer = number.int();
export const count = integer.min(0);
export const positive = integer.min(1);
export const bytes = z.union([number.array(), z.custom<ArrayBufferView | ArrayBuffer>()]);
export const none = z.undefined();

/** The name under which the user saw what is to be changed: another one may have got its number. */
export const seen = text.optional();

/** An event that concerns one connection names it. */
export const ofConnection = { connectionId: text.optional() };

/** Without an answer the page only waits for success or failure. */
export function command<P extends z.ZodTypeAny, A extends z.ZodTypeAny = z.ZodUnknown>(payload: P, answer?: A) {
  return { payload, answer: (answer ?? z.unknown()) as A };
}
