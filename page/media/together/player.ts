// Steers the video service's player in its frame by messages, as the service's own script does. That script isn't
// loaded: in a document of this page it could do all that the page can.

export type Status = 'playing' | 'paused';

interface PlayerEvents {
  onReady(): void;
  onStatus(status: Status): void;
}

const GREETING_MS = 250;
/** The service's numbers: ended, playing, paused. Others only say that it loads. */
const STATUS: Record<number, Status | undefined> = { 0: 'paused', 1: 'playing', 2: 'paused' };

export class Player {
  status: Status = 'paused';
  isReady = false;
  private position = 0;
  private toldAt = performance.now();
  private timer?: ReturnType<typeof setInterval>;
  private readonly view: Window;

  constructor(
    private frame: HTMLIFrameElement,
    private events: PlayerEvents,
  ) {
    this.view = frame.ownerDocument.defaultView!;
    this.view.addEventListener('message', this.take);
    // It answers once it has loaded, and sends nothing before it was greeted.
    this.timer = setInterval(() => this.post({ event: 'listening' }), GREETING_MS);
  }

  close(): void {
    clearInterval(this.timer);
    this.view.removeEventListener('message', this.take);
  }

  /** In seconds. Between its reports it is carried on. */
  time(): number {
    return this.position + (this.status === 'playing' ? (performance.now() - this.toldAt) / 1000 : 0);
  }

  play = () => this.command('playVideo');
  pause = () => this.command('pauseVideo');

  seek(time: number): void {
    this.command('seekTo', time, true);
    this.place(time);
  }

  private place(time: number): void {
    this.position = time;
    this.toldAt = performance.now();
  }

  private command(func: string, ...args: unknown[]): void {
    this.post({ event: 'command', func, args });
  }

  private post(message: object): void {
    const target = new URL(this.frame.src).origin;
    this.frame.contentWindow?.postMessage(JSON.stringify({ ...message, id: 1, channel: 'widget' }), target);
  }

  private take = ({ source, data }: MessageEvent): void => {
    if (source !== this.frame.contentWindow || typeof data !== 'string') return;
    let message: { event?: string; info?: unknown };
    try {
      message = JSON.parse(data);
    } catch {
      return;
    }
    clearInterval(this.timer);
    const info = (typeof message.info === 'object' && message.info) || {};
    const { currentTime, playerState } = info as { currentTime?: unknown; playerState?: unknown };
    if (typeof currentTime === 'number') this.place(currentTime);
    if (message.event === 'onReady' || (message.event === 'initialDelivery' && !this.isReady)) this.becomeReady();
    this.become(message.event === 'onStateChange' ? message.info : playerState);
  };

  private becomeReady(): void {
    if (this.isReady) return;
    this.isReady = true;
    this.command('addEventListener', 'onStateChange');
    this.events.onReady();
  }

  private become(state: unknown): void {
    const status = STATUS[state as number];
    if (!status || status === this.status) return;
    this.place(this.time());
    this.status = status;
    this.events.onStatus(status);
  }
}
