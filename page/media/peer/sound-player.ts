// Plays what is received of a sound, in short pieces of interleaved stereo. An AudioWorklet would be made for that, but
// in this web view its context falls silent as soon as a video shows; so does an element with a track made by the page.

export const RATE = 48000;
const CUSHION = 0.15 * RATE;
const MOST = 0.5 * RATE;

export class SoundPlayer {
  /** Silent until its gain is set. */
  readonly speaker: GainNode;
  /** Where the next piece begins, in samples since the context began. */
  private next = 0;

  constructor(private context: AudioContext) {
    this.speaker = new GainNode(context, { gain: 0 });
    this.speaker.connect(context.destination);
  }

  play(piece: Float32Array): void {
    const now = Math.ceil(this.context.currentTime * RATE);
    if (this.next < now) this.next = now + CUSHION;
    if (this.next > now + MOST || piece.length === 0 || this.speaker.gain.value === 0) return;
    const buffer = this.context.createBuffer(2, piece.length / 2, RATE);
    for (const channel of [0, 1]) {
      const samples = buffer.getChannelData(channel);
      for (let at = 0; at < samples.length; at++) samples[at] = piece[2 * at + channel];
    }
    const source = new AudioBufferSourceNode(this.context, { buffer });
    source.connect(this.speaker);
    source.start(this.next / RATE);
    this.next += buffer.length;
  }
}
