import { orvaneInvoke } from '../../bridge';
import type { FromWorker, Order, ToWorker } from './worker-messages';

let paintsDirectly: Promise<boolean> | undefined;

/** Whether the page paints videos itself, for want of a graphics card. */
function pagePaints(): Promise<boolean> {
  return (paintsDirectly ??= orvaneInvoke('media:get-setup').then((setup) => setup.paintsDirectly));
}

export interface MediaWorker {
  post(message: ToWorker, transfer?: Transferable[]): void;
  order(order: Order): void;
  close(): void;
}

/** Its first order opens the socket to the video thread; closing it ends what that carries. */
export function startWorker(address: string, first: Order, take: (message: FromWorker) => void): MediaWorker {
  // Starts the web view's media framework. WebCodecs as its first use crashes the page.
  document.createElement('video').canPlayType('video/webm');
  const worker = new Worker(new URL('./media-worker.ts', import.meta.url), { type: 'module' });
  worker.onmessage = ({ data }: MessageEvent<FromWorker>) => (data.asks ? post({ answers: true }) : take(data));
  worker.onerror = (event) => take({ state: 'failed', why: event.message });
  const post = (message: ToWorker, transfer: Transferable[] = []) => worker.postMessage(message, transfer);
  post({ open: address, order: first });
  pagePaints().then((paints) => post({ pagePaints: paints }), console.warn);
  return { post, order: (order) => post({ order }), close: () => post({ close: true }) };
}
