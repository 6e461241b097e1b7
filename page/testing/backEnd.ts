import type { Shell } from '../bridge/shell';
import type { Answer, Asked, CommandChannel, EventChannel } from '../contract/calls';

/** A test leaves out what it has no need of. What it gives is what the page knows. */
type Sketch<T> = T extends readonly (infer Item)[]
  ? readonly Sketch<Item>[]
  : T extends object
    ? { [Member in keyof T]?: Sketch<T[Member]> }
    : T;

type Answers = { [C in CommandChannel]: Sketch<Answer<C>> };

// A test's stand-in reads payloads as it likes.
type Answerer<T = unknown> = (payload: any) => T | Promise<T>;

const answerers = new Map<string, Answerer>();
const listeners = new Map<string, (args: unknown) => void>();

/** The made-up other side of the bridge. Every test starts with one that answers nothing and has heard nothing. */
export const backEnd = {
  calls: [] as { channel: string; payload: unknown }[],
  windowOperations: [] as string[],

  /** With a value, or a function of the payload that may throw or return a promise. */
  answer<C extends CommandChannel>(channel: C, answer: Answers[C] | Answerer<Answers[C]>) {
    answerers.set(channel, typeof answer === 'function' ? (answer as Answerer) : () => answer);
  },
  emit(channel: EventChannel, ...args: unknown[]) {
    listeners.get(channel)?.(args);
  },
  /** The payloads that came with this command, whichever form has sent them. */
  sent(channel: CommandChannel) {
    return this.calls
      .filter((call) => call.channel === channel)
      .map(({ payload }) => {
        if (!(payload as Asked | null)?.errand) return payload;
        const { errand: _, ...rest } = payload as Asked;
        return rest;
      });
  },
  reset() {
    answerers.clear();
    this.calls = [];
    this.windowOperations = [];
  },
};

const noting = (operation: string) => async () => void backEnd.windowOperations.push(operation);

export const madeUpShell: Shell = {
  async invoke(channel, payload) {
    backEnd.calls.push({ channel, payload: JSON.parse(JSON.stringify(payload)) });
    const answerer = answerers.get(channel);
    if (answerer) return answerer(payload);
    if (channel === 'app:take-back') return true;
    if (channel === 'connection:list') return { activeConnectionId: null, connections: [] };
    return channel.includes('list') ? [] : null;
  },
  listen(channel, listener) {
    listeners.set(channel, listener);
    return () => void listeners.delete(channel);
  },
  close: noting('close'),
  destroy: noting('destroy'),
  stands: async () => {},
  hold: async () => {},
  minimize: noting('minimize'),
  toggleMaximize: noting('toggleMaximize'),
  startDragging: noting('startDragging'),
  startResizing: noting('startResizing'),
  setTitle: noting('setTitle'),
  noteStorage: (outcome) => noting(`storage ${outcome}`)(),
  isMaximized: async () => false,
  title: async () => 'Orvane Yorn',
};
