// Steers the video service's player in its frame by messages, as the service's own script does. That script isn't
// loaded: in a document of this page it could do all that the page can.
import { Hand } from './hand';

export type Status = 'playing' | 'paused';

/** It has begun, stopped, jumped or loaded. By the user's hand in its frame, or else by itself or because it was told to. */
export interface Move {
  byHand: boolean;
  isJump: boolean;
  isFirst: boolean;
}

interface PlayerEvents {
  onReady(): void;
  onMove(move: Move): void;
}

const GREETING_MS = 250;
const JUMP_S = 1.5;
/** For a command that the player doesn't seem to have heard. */
const PATIENCE_MS = 2000;
const SEEK_PATIENCE_MS = 4000;
/** The service's numbers; before a video begins it says others. */
const DOING = ['ended', 'playing', 'paused', 'loading'] as const;

export class Player {
  /** What it does, or will do again once it has loaded. */
  status: Status = 'paused';
  isReady = false;
  private doing?: (typeof DOING)[number];
  private position = 0;
  private toldAt = performance.now();
  private loadsSince = 0;
  /** What it was told to do and hasn't done yet. */
  private orders: Status[] = [];
  private orderedAt = -Infinity;
  private sought?: { from: number; at: number };
  /** The user's click may make it load before it does what was meant. */
  private isTouched = false;
  private hasBegun = false;
  private isMuted = false;
  private isSilenced = false;
  private timer?: ReturnType<typeof setInterval>;
  private readonly view: Window;
  private readonly hand: Hand;

  constructor(
    private frame: HTMLIFrameElement,
    private events: PlayerEvents,
  ) {
    this.view = frame.ownerDocument.defaultView!;
    this.hand = new Hand(frame);
    this.view.addEventListener('message', this.take);
    // It answers once it has loaded, and sends nothing before it was greeted.
    this.timer = setInterval(() => this.post({ event: 'listening' }), GREETING_MS);
  }

  close(): void {
    clearInterval(this.timer);
    this.hand.close();
    this.view.removeEventListener('message', this.take);
  }

  /** In seconds. Between its reports it is carried on, unless the picture stands. */
  time(): number {
    return this.position + (this.doing === 'playing' ? (performance.now() - this.toldAt) / 1000 : 0);
  }

  hasEnded = () => this.doing === 'ended';
  loadsFor = () => (this.doing === 'loading' ? performance.now() - this.loadsSince : 0);

  /** Asks again only after a while, so it may be called often. */
  become(status: Status): void {
    const now = performance.now();
    if (this.status === status || (this.orders.at(-1) === status && now - this.orderedAt < PATIENCE_MS)) return;
    if (this.orders.at(-1) !== status) this.orders.push(status);
    this.orderedAt = now;
    this.command(status === 'playing' ? 'playVideo' : 'pauseVideo');
  }

  seek(time: number): void {
    this.sought = { from: this.time(), at: performance.now() };
    this.command('seekTo', time, true);
    this.place(time);
  }

  /** What the user has muted in the player stays so. */
  silence(on: boolean): void {
    if (on === this.isSilenced || (on && this.isMuted)) return;
    this.isSilenced = on;
    this.command(on ? 'mute' : 'unMute');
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
    const { currentTime, playerState, muted } = info as Record<string, unknown>;
    if (typeof muted === 'boolean') this.isMuted = muted;
    if (typeof currentTime === 'number') this.takeTime(currentTime);
    if (message.event === 'onReady' || (message.event === 'initialDelivery' && !this.isReady)) this.becomeReady();
    this.takeState(message.event === 'onStateChange' ? message.info : playerState);
  };

  private becomeReady(): void {
    if (this.isReady) return;
    this.isReady = true;
    this.command('addEventListener', 'onStateChange');
    this.events.onReady();
  }

  private takeTime(time: number): void {
    const isNear = (other: number) => Math.abs(time - other) <= JUMP_S;
    const isJump = !isNear(this.time());
    const { sought } = this;
    // Said before it had heard where to go.
    if (sought && isJump && isNear(sought.from) && performance.now() - sought.at < SEEK_PATIENCE_MS) return;
    this.sought = undefined;
    this.place(time);
    if (isJump && !sought) this.move({ isJump, byHand: this.isTouched || this.hand.acts() });
  }

  private takeState(state: unknown): void {
    const doing = DOING[state as number];
    if (!doing || doing === this.doing) return;
    this.place(this.time());
    this.doing = doing;
    if (doing === 'loading') {
      this.loadsSince = performance.now();
      this.isTouched ||= this.hand.acts();
      return;
    }
    const byHand = this.isTouched || this.hand.acts();
    this.isTouched = false;
    const status = doing === 'playing' ? 'playing' : 'paused';
    const hasChanged = status !== this.status; // or it has only loaded
    this.status = status;
    const order = this.orders.indexOf(status);
    this.orders.splice(0, order + 1);
    this.move({ isJump: false, byHand: byHand && hasChanged && order < 0 });
  }

  /** It begins by itself, however often somebody clicks on it meanwhile. */
  private move(move: Omit<Move, 'isFirst'>): void {
    const isFirst = !this.hasBegun;
    this.hasBegun ||= this.status === 'playing';
    this.events.onMove({ ...move, isFirst, byHand: move.byHand && !isFirst });
  }
}
