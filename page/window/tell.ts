// What windows tell each other. The back end has no part in it.

/** `const inboxCount = topic<number>('inbox-count')`, next to what it is about. */
export interface Topic<Value> {
  name: string;
  /** Never there: it only ties the type to the name. */
  value?: Value;
}

export const topic = <Value = null>(name: string): Topic<Value> => ({ name });

type Listener = (value: never) => void;

const listeners = new Map<string, Set<Listener>>();
let opened: BroadcastChannel | undefined;

function channel(): BroadcastChannel {
  if (opened) return opened;
  opened = new BroadcastChannel('orvane.windows');
  opened.addEventListener('message', ({ data }) => {
    for (const listener of [...(listeners.get(data.topic) ?? [])]) listener(data.value as never);
  });
  return opened;
}

/** To all other windows that are open; this one hears nothing of it. */
export function tell<Value>(topic: Topic<Value>, value: NoInfer<Value>): void {
  channel().postMessage({ topic: topic.name, value });
}

export function onTold<Value>(topic: Topic<Value>, listener: (value: Value) => void): () => void {
  channel();
  const known = listeners.get(topic.name) ?? new Set();
  listeners.set(topic.name, known.add(listener as Listener));
  return () => void known.delete(listener as Listener);
}
