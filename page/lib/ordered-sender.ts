/**
 * For sliders and held keys: one `send` is under way at a time, and of the values that came meanwhile only the newest
 * follows. A call settles with the `send` that carried its value, or the newer one in its place.
 */
export function orderedSender<T>(send: (value: T) => Promise<unknown>): (value: T) => Promise<void> {
  let running: Promise<void> | undefined;
  let waiting: { value: T; sent: Promise<void> } | undefined;

  async function run(value: T): Promise<void> {
    try {
      await new Promise((resolve) => resolve(send(value)));
    } finally {
      running = undefined;
    }
  }

  function sendWaiting(): Promise<void> {
    const { value } = waiting!;
    waiting = undefined;
    return (running = run(value));
  }

  return (value) => {
    if (waiting) waiting.value = value;
    else if (running) waiting = { value, sent: running.then(sendWaiting, sendWaiting) };
    else return (running = run(value));
    return waiting.sent;
  };
}
