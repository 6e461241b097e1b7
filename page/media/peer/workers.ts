import type { VideoRoad } from '../../contract';
import type { FromWorker, Order, ToWorker } from './worker-messages';

export interface MediaWorker {
  post(message: ToWorker): void;
  order(order: Order): void;
  close(): void;
}

/** Its first order opens the socket to the video thread; closing it ends what that carries. */
export function startWorker(road: VideoRoad, first: Order, take: (message: FromWorker) => void): MediaWorker {
  // Starts the web view's media framework. WebCodecs as its first use crashes the page.
  document.createElement('video').canPlayType('video/webm');
  const worker = new Worker(new URL('./media-worker.ts', import.meta.url), { type: 'module' });
  worker.onmessage = ({ data }: MessageEvent<FromWorker>) => (data.asks ? post({ answers: true }) : take(data));
  worker.onerror = (event) => take({ state: 'failed', why: event.message });
  const post = (message: ToWorker) => worker.postMessage(message);
  post({ open: road, order: first });
  return { post, order: (order) => post({ order }), close: () => post({ close: true }) };
}
