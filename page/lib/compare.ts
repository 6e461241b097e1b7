/** Of plain data. */
export const isSame = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other);

/** By a field's name: nobody keeps it, or shows what was sent. */
export const isSecret = (name: string | number | symbol) => /password/i.test(String(name));

/** Those of the fields for which the test holds. */
export function only<Fields extends object>(
  fields: Partial<Fields>,
  holds: (name: keyof Fields) => boolean,
): Partial<Fields> {
  return Object.fromEntries(Object.entries(fields).filter(([name]) => holds(name as keyof Fields))) as Partial<Fields>;
}

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Numbers by size; texts as people sort them: "item9" before "item10", "bob" like "Bob". */
export function compareValues(a: string | number, b: string | number): number {
  return typeof a === 'number' && typeof b === 'number' ? a - b : collator.compare(String(a), String(b));
}
