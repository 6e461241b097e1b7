import { isUserBusy } from '../../lib/user-rest';

const FRAME_MS = 1000 / 30;
const LONGEST_STEP_MS = 100;
/** A drawn frame that delays the next one beyond this was painted without a graphics card's help. */
const COSTLY_MS = 22;

/**
 * Calls `draw` with the seconds since its last call, until the result is called. Where that is costly it does so
 * less often, and not at all while the user types or scrolls: decoration must not make the window sluggish.
 */
export function everyFrame(draw: (step: number) => void): () => void {
  let drawnAt = performance.now();
  let [cost, justDrawn] = [0, false];

  let frame = requestAnimationFrame(function next() {
    frame = requestAnimationFrame(next);
    const now = performance.now();
    if (justDrawn) cost += (Math.min(now - drawnAt, LONGEST_STEP_MS) - cost) / 8;
    const costly = cost > COSTLY_MS;
    justDrawn = now - drawnAt >= (costly ? LONGEST_STEP_MS : FRAME_MS) && !(costly && isUserBusy());
    if (!justDrawn) return;
    draw(Math.min(now - drawnAt, LONGEST_STEP_MS) / 1000);
    drawnAt = now;
  });

  return () => cancelAnimationFrame(frame);
}
