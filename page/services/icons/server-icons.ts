import { orvaneInvoke, orvaneOn } from '../../bridge';
import type { RemoteIconResult } from '../../contract';

export const LAST_BUILT_IN = 1000;

/** One for each icon, however many rows show it; it outlives them, so that scrolling back asks nobody. */
interface Icon {
  iconId: number;
  serverUniqueId: string;
  result?: RemoteIconResult;
  /** The newest question; an older one's answer is dropped. */
  asking?: Promise<RemoteIconResult>;
  answeredAt: number;
  /** How often in a row it didn't come. */
  failures: number;
  nextTry?: number;
  listeners: Set<() => void>;
}

/** The back end lets a busy server rest nearly as long. In sight each further try waits twice as long. */
const ASK_AGAIN_AFTER_FAILURE = 10_000;
const icons = new Map<string, Icon>();
let isListening = false;

async function resolve(icon: Icon, retries = 1): Promise<RemoteIconResult> {
  const { iconId, serverUniqueId } = icon;
  const result = await orvaneInvoke('icons:resolve', { iconId, serverUniqueId }).catch((): RemoteIconResult => ({
    status: 'error',
    passing: true,
  }));
  if (!result?.passing || retries === 0) return result ?? { status: 'empty' };
  await new Promise((later) => setTimeout(later, 600));
  return resolve(icon, retries - 1);
}

async function load(icon: Icon): Promise<void> {
  const asking = (icon.asking = resolve(icon));
  const result = await asking;
  if (icon.asking !== asking) return;
  const failures = result.status === 'loaded' ? 0 : icon.failures + 1;
  Object.assign(icon, { result, failures, asking: undefined, answeredAt: performance.now() });
  clearTimeout(icon.nextTry);
  // A delay beyond 32 bits would fire at once.
  const delay = ASK_AGAIN_AFTER_FAILURE * 2 ** Math.min(failures - 1, 9);
  if (failures > 0) icon.nextTry = window.setTimeout(tryAgain, delay, icon);
  for (const listener of icon.listeners) listener();
}

function tryAgain(icon: Icon): void {
  if (icon.listeners.size > 0 && icon.result?.status !== 'loaded' && !icon.asking) void load(icon);
}

function onChanged({ iconId }: { iconId: number }): void {
  for (const icon of icons.values()) {
    if (icon.iconId !== iconId >>> 0) continue;
    if (icon.listeners.size > 0) void load(icon);
    else icon.result = icon.asking = undefined;
  }
}

/** From the first icon on, since they outlive the rows that show them. */
function listen(): void {
  if (isListening) return;
  isListening = true;
  orvaneOn('icons:on-changed', onChanged);
  // The tree of the last time shows before its server can be asked for icons.
  orvaneOn('connection:on-state-changed', (told) => {
    if ((typeof told === 'string' ? told : told.state) === 'connected') icons.forEach(tryAgain);
  });
}

export function followServerIcon(icon: Icon, listener: () => void): () => void {
  listen();
  icon.listeners.add(listener);
  const outdated = icon.result?.status !== 'loaded' && performance.now() - icon.answeredAt > ASK_AGAIN_AFTER_FAILURE;
  if (!icon.asking && (!icon.result || outdated)) void load(icon);
  return () => void icon.listeners.delete(listener);
}

/** Undefined where there is nothing to ask for. */
export function serverIcon(signedId = 0, serverUniqueId = ''): Icon | undefined {
  const iconId = signedId >>> 0;
  if (iconId === 0 || (iconId > LAST_BUILT_IN && !serverUniqueId)) return undefined;
  const key = `${iconId}/${serverUniqueId}`;
  if (!icons.has(key)) icons.set(key, { iconId, serverUniqueId, answeredAt: 0, failures: 0, listeners: new Set() });
  return icons.get(key);
}

const OTHER_FORMATS: Record<string, string[]> = {
  png: ['svg', 'webp', 'jpg', 'gif'],
  jpg: ['svg', 'webp', 'png', 'gif'],
  jpeg: ['svg', 'webp', 'png', 'gif'],
  gif: ['svg', 'webp', 'png', 'jpg'],
  webp: ['svg'],
  svg: [],
};

/** The address, then those to try when it fails to load. */
export function withFallbacks(address: string): string[] {
  const [, stem, extension, tail] = /^(?!data:)([^?#]*\.)([a-z\d]+)([?#].*)?$/is.exec(address) ?? [];
  if (!stem) return [address];
  const format = extension.toLowerCase();
  const others = Object.hasOwn(OTHER_FORMATS, format) ? OTHER_FORMATS[format] : ['svg', 'webp', 'png', 'jpg', 'gif'];
  return [address, ...others.map((other) => stem + other + (tail ?? ''))];
}

export function withVersion(address: string, version: string | number): string {
  return `${address}${address.includes('?') ? '&' : '?'}v=${encodeURIComponent(version)}`;
}
