import type { KeyboardEvent } from 'react';

const ARROWS = { horizontal: ['ArrowLeft', 'ArrowRight'], vertical: ['ArrowUp', 'ArrowDown'] };

/** Where an arrow key, Home or End leads among `count` items; undefined for every other key. */
export function indexAfterKey(
  { key }: Pick<KeyboardEvent, 'key'>,
  index: number,
  count: number,
  orientation: keyof typeof ARROWS = 'vertical',
): number | undefined {
  if (count === 0) return undefined;
  const [back, forward] = ARROWS[orientation];
  const step = orientation === 'horizontal' && document.dir === 'rtl' ? -1 : 1;
  const target = { [back]: index - step, [forward]: index + step, Home: 0, End: count - 1 }[key];
  return target === undefined ? undefined : Math.min(Math.max(target, 0), count - 1);
}

/** The arrow keys that lead out of a branch and into one. */
export const keysOutAndIn = () => (document.dir === 'rtl' ? ['ArrowRight', 'ArrowLeft'] : ['ArrowLeft', 'ArrowRight']);
