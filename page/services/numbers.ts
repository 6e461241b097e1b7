export const clamp = (value: number, lowest: number, highest: number) => Math.min(highest, Math.max(lowest, value));

/** Random base-36 characters, for ids that are made in the page. */
export const randomText = (length: number) => Math.random().toString(36).slice(2).padEnd(length, '0').slice(0, length);

export const newId = (prefix: string) => `${prefix}-${Date.now().toString(36)}-${randomText(6)}`;
