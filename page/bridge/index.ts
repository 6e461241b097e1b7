import type { Answer, CommandChannel, EventArgument, EventChannel, Payload, Sent } from '../contract/calls';
import { cancelWindow, CLOSED, closeWindow, holdWindowOpen, leaveWindow, shell } from './shell';

export { cancelWindow, CLOSED, closeWindow, holdWindowOpen, leaveWindow, shell };

type Handler = (...args: never[]) => void;
type PayloadArguments<C extends CommandChannel> = undefined extends Sent<C> ? [payload?: Sent<C>] : [Sent<C>];

const subscriptions = new Map<string, { handlers: Set<Handler>; stop: () => void }>();
const answeredInPage = new Map<string, (payload: never) => Promise<unknown>>();

/** Making a list of a picture's bytes takes seconds, in which all windows stand still. The shell takes them as well. */
const LONGEST_LIST = 4096;
const listed = (bytes: Uint8Array) => ({ __bytes: bytes.length > LONGEST_LIST ? bytes : Array.from(bytes) });

/** JSON has no bytes: they travel as `{ __bytes: [...] }`. */
function toWire(value: unknown): unknown {
  if (value instanceof ArrayBuffer) return listed(new Uint8Array(value));
  if (ArrayBuffer.isView(value)) return listed(new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
  if (Array.isArray(value)) return value.map(toWire);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, toWire(member)]));
}

export function isOrvaneAvailable(): boolean {
  return window.yornShell !== undefined;
}

/** The user opens a window. A poke's comes unasked. */
export const OPENS = 'orvane-window-opens';
const OPENING = /^app:open-(?!poke-received).*-window$/;

/** Asks the back end. A failure rejects with an Error whose message is the back end's text. */
export async function orvaneInvoke<C extends CommandChannel>(
  channel: C,
  ...[payload]: PayloadArguments<C>
): Promise<Answer<C>> {
  if (OPENING.test(channel)) dispatchEvent(new Event(OPENS));
  const inPage = answeredInPage.get(channel);
  return (inPage ? inPage(payload as never) : shell().invoke(channel, toWire(payload) ?? null)) as Promise<Answer<C>>;
}

/** The same without waiting. */
export function orvaneSend<C extends CommandChannel>(channel: C, ...payload: PayloadArguments<C>): void {
  orvaneInvoke(channel, ...payload).catch((error) => console.warn('[orvane] send failed', channel, error));
}

/** Listens to an event until the result is called. */
export function orvaneOn<C extends EventChannel>(
  channel: C,
  handler: (argument: EventArgument<C>) => void,
): () => void {
  if (!isOrvaneAvailable()) return () => {};
  const subscription = subscriptions.get(channel) ?? subscribe(channel);
  subscription.handlers.add(handler);
  return () => {
    if (!subscription.handlers.delete(handler) || subscription.handlers.size > 0) return;
    subscriptions.delete(channel);
    subscription.stop();
  };
}

export type Question<C extends CommandChannel> = [C, ...PayloadArguments<C>];

/**
 * Asks for what the back end also tells by event. Undefined when there is news while the answer is on its way, which is
 * older then. News that isn't `ours`, such as another server's, doesn't count.
 */
export async function orvaneAsk<News extends EventChannel, Asked extends CommandChannel>(
  channel: News,
  question: Question<Asked>,
  ours: (news: EventArgument<News>) => boolean = () => true,
): Promise<Answer<Asked> | undefined> {
  let isOvertaken = false;
  const stop = orvaneOn(channel, (news) => {
    isOvertaken ||= ours(news);
  });
  const answer = await orvaneInvoke(...question).finally(stop);
  return isOvertaken ? undefined : answer;
}

/** Takes what the back end knows, and each news of it, until the result is called. */
export function orvaneFollow<News extends EventChannel, Asked extends CommandChannel>(
  channel: News,
  question: Question<Asked>,
  take: (known: EventArgument<News> | Answer<Asked>) => void,
  onFailure: (failure: unknown) => void = () => {},
  ours?: (news: EventArgument<News>) => boolean,
): () => void {
  let isOver = false;
  const stop = orvaneOn(channel, (news) => ours?.(news) !== false && take(news));
  orvaneAsk(channel, question, ours).then((answer) => isOver || answer === undefined || take(answer), onFailure);
  return () => {
    isOver = true;
    stop();
  };
}

function subscribe(channel: string) {
  const handlers = new Set<Handler>();
  const stop = shell().listen(channel, (args) => {
    for (const handler of [...handlers]) {
      try {
        handler(...((Array.isArray(args) ? args : []) as never[]));
      } catch (error) {
        console.error('[orvane] listener failed', channel, error);
      }
    }
  });
  const subscription = { handlers, stop };
  subscriptions.set(channel, subscription);
  return subscription;
}

/** Lets the page answer a command itself, as it does with context menus. */
export function answerInPage<C extends CommandChannel>(
  channel: C,
  answer: (payload: Payload<C>) => Promise<Answer<C>>,
) {
  answeredInPage.set(channel, answer);
}

let draggedPaths: string[] = [];
/** Where a name isn't UTF-8 the file's address comes in place of its path. */
async function takeDragged(paths: string[]): Promise<void> {
  draggedPaths = paths;
  if (!paths.some((path) => path.startsWith('file:'))) return;
  const named = await Promise.all(
    paths.map((path) => (path.startsWith('file:') ? orvaneInvoke('app:get-path-of-address', path) : path)),
  );
  if (draggedPaths === paths) draggedPaths = named;
}
window.addEventListener('yorn:dragged-files', (event) => void takeDragged((event as CustomEvent<string[]>).detail));

/** Whether files are dragged over this window. The web view itself calls them a list of addresses. */
export function holdsFiles({ types }: DataTransfer): boolean {
  return types.includes('Files') || (types.includes('text/uri-list') && draggedPaths.length > 0);
}

/** Their paths or, where those aren't known, what can be read of them. */
export function filesIn({ files }: DataTransfer): (string | File)[] {
  return draggedPaths.length > 0 ? draggedPaths : [...files].filter(({ size }) => size > 0);
}

function getPathForFile({ name }: File): string {
  return draggedPaths.find((path) => path.endsWith(`/${name}`)) ?? '';
}

export function installBridge(): void {
  if (isOrvaneAvailable()) window.close = () => void closeWindow();
  window.addEventListener('yorn:close', () => void closeWindow());
  Object.assign(window, { orvane: { invoke: orvaneInvoke, send: orvaneSend, on: orvaneOn, getPathForFile } });
}
