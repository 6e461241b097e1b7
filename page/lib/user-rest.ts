// Work that can wait keeps out of the way while the user types or scrolls.

const BREATH_MS = 20;
const REST_MS = 600;
const LONGEST_WAIT_MS = 60_000;
let busyUntil = 0;

function noteInput({ type, target }: Event): void {
  const followsItsEnd = type === 'scroll' && target instanceof Element && target.role === 'log';
  if (!followsItsEnd) busyUntil = performance.now() + REST_MS;
}

for (const name of ['keydown', 'pointerdown', 'wheel', 'scroll'])
  window.addEventListener(name, noteInput, { capture: true, passive: true });

/** Long enough for a frame. */
export const breath = () => new Promise((go) => setTimeout(go, BREATH_MS));

export const isUserBusy = () => performance.now() < busyUntil;

/** Not for ever: a push-to-talk key may be held for hours. */
export async function userAtRest(): Promise<void> {
  for (let waited = 0; isUserBusy() && waited < LONGEST_WAIT_MS; waited += REST_MS)
    await new Promise((go) => setTimeout(go, REST_MS));
}
