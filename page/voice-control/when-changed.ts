/** Sends only what differs from the last value that was sent. One that failed may be sent again. */
export function whenChanged<T>(send: (value: T) => Promise<unknown>): (value: T) => void {
  let sent: string | undefined;
  return (value) => {
    const text = JSON.stringify(value);
    if (text === sent) return;
    sent = text;
    send(value).catch((error) => {
      sent = undefined;
      console.warn('[voice] the engine was not told', error);
    });
  };
}
