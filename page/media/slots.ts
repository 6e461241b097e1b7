/** The two things that a user can broadcast. */
export const SLOTS = ['screen', 'camera'] as const;
export type VideoSlot = (typeof SLOTS)[number];
