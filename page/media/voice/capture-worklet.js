// Hands on the microphone in pieces of 20 ms.
class OrvaneCapture extends AudioWorkletProcessor {
  frame = new Float32Array(960);
  filled = 0;

  process([[samples]]) {
    for (const sample of samples ?? []) {
      this.frame[this.filled++] = sample;
      if (this.filled < this.frame.length) continue;
      this.port.postMessage(this.frame, [this.frame.buffer]);
      this.frame = new Float32Array(960);
      this.filled = 0;
    }
    return true;
  }
}

registerProcessor('orvane-capture', OrvaneCapture);
