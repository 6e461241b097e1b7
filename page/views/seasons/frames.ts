import { isUserBusy } from '../../lib/user-rest';

const FRAME_MS = 1000 / 30;
const LONGEST_STEP_MS = 100;
/** The share of a core that decoration may take. Without a graphics card one frame can cost 40 ms. */
const BUDGET = 0.06;

/**
 * Calls `draw` with the seconds since its last call, until the result is called. The more a frame costs, the fewer
 * there are, and the slower all moves; costly ones wait while the user types or scrolls.
 */
export function everyFrame(draw: (step: number) => void): () => void {
  let drawnAt = performance.now();
  let cost = 0;
  let frame = 0;
  let timer = 0;
  // Its message comes when the frame has been painted.
  const painted = new MessageChannel();
  painted.port1.onmessage = () => {
    cost += (performance.now() - drawnAt - cost) / (cost === 0 ? 1 : 4);
    const pause = Math.max(0, cost / BUDGET - FRAME_MS);
    // Asking for frames in between would keep the web view busy with nothing.
    if (pause > 0) timer = window.setTimeout(ask, pause);
    else ask();
  };

  const ask = () => {
    frame = requestAnimationFrame(next);
  };
  function next(now: number): void {
    if (now - drawnAt < FRAME_MS - 1 || (cost / BUDGET > FRAME_MS && isUserBusy())) return ask();
    const step = Math.min(now - drawnAt, LONGEST_STEP_MS) / 1000;
    drawnAt = performance.now();
    painted.port2.postMessage(null);
    draw(step);
  }
  ask();

  return () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    painted.port1.close();
  };
}
