// Plays pieces of interleaved stereo as they come.
const CUSHION = 9600; // values: 100 ms
const MOST = 38400;

class ReceivedSound extends AudioWorkletProcessor {
  pieces = [];
  at = 0;
  stored = 0;
  playing = false;

  constructor() {
    super();
    this.port.onmessage = ({ data: piece }) => {
      if (this.stored > MOST || piece.length === 0) return;
      this.pieces.push(piece);
      this.stored += piece.length;
    };
  }

  process(_, [[left, right]]) {
    this.playing = this.stored >= (this.playing ? 2 * left.length : CUSHION);
    for (let i = 0; this.playing && i < left.length; i++, this.stored -= 2) {
      left[i] = this.pieces[0][this.at++];
      right[i] = this.pieces[0][this.at++];
      if (this.at < this.pieces[0].length) continue;
      this.pieces.shift();
      this.at = 0;
    }
    return true;
  }
}

registerProcessor('received-sound', ReceivedSound);
