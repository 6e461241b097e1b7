// One other person's voice, played as its packets come.
import type { ClientAudio } from '../../services/audio/client-audio';
import type { Opus } from './opus';

const RATE = 48_000;
const FRAME_SECONDS = 0.02;
const MOST_FRAMES = 20;
const MOST_CONCEALED = 3;
/** A longer gap in the packets ends what was said. */
const GAP_MS = 500;
const FIRST_LEAD = 0.04;
const LATE_LEAD = 0.015;

export class IncomingVoice {
  lastPacketAt = -Infinity;
  private readonly gain: GainNode;
  private queue: Uint8Array[] = [];
  private playing = false;
  /** In the context's seconds; 0 while nothing is planned. */
  private nextStart = 0;
  private skipping = false;
  private muted = false;
  private framesAhead = 5;

  constructor(
    private readonly context: AudioContext,
    private readonly decoder: Opus,
  ) {
    this.gain = context.createGain();
    this.gain.connect(context.destination);
  }

  apply({ muted, volume, latencyMs }: ClientAudio): void {
    this.muted = muted || volume === 0;
    if (this.muted) this.pause();
    this.gain.gain.value = this.muted ? 0 : volume / 100;
    this.framesAhead = Math.min(Math.max(Math.round(latencyMs / 1000 / FRAME_SECONDS), 1), MOST_FRAMES);
  }

  receive(packet: Uint8Array): void {
    if (packet.length === 0 || this.muted) return;
    const now = performance.now();
    if (now - this.lastPacketAt > GAP_MS) this.pause();
    this.lastPacketAt = now;
    this.queue.push(packet);
    if (!this.playing && this.queue.length < this.framesAhead) return;
    this.playing = true;
    while (this.queue.length > 0) this.play(this.queue.shift()!);
  }

  close(): void {
    this.gain.disconnect();
    this.decoder.free();
  }

  private pause(): void {
    this.queue = [];
    this.playing = this.skipping = false;
    this.nextStart = 0;
  }

  private play(packet: Uint8Array): void {
    const ahead = this.nextStart - this.context.currentTime;
    // After a burst, what is late would stay late for good.
    this.skipping = ahead > (this.skipping ? this.framesAhead : MOST_FRAMES) * FRAME_SECONDS;
    if (this.skipping) return;
    if (this.nextStart > 0 && ahead < -FRAME_SECONDS) {
      const missing = Math.min(Math.ceil(-ahead / FRAME_SECONDS), MOST_CONCEALED);
      for (let frame = 0; frame < missing; frame++) this.schedule(this.decoder.conceal());
    }
    this.schedule(this.decoder.decode(packet) ?? this.decoder.conceal());
  }

  private schedule(samples: Float32Array<ArrayBuffer>): void {
    const { context, nextStart } = this;
    const buffer = context.createBuffer(1, samples.length, RATE);
    buffer.copyToChannel(samples, 0);
    const source = context.createBufferSource();
    source.buffer = buffer;
    source.connect(this.gain);
    const isLate = nextStart < context.currentTime + 0.002;
    const start = isLate ? context.currentTime + (nextStart === 0 ? FIRST_LEAD : LATE_LEAD) : nextStart;
    source.start(start);
    this.nextStart = start + buffer.duration;
  }
}
