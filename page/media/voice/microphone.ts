import { openMicrophone } from '../../services/audio/devices';
import { storedDevice } from '../../services/audio/preferences';
import worklet from './capture-worklet.js?url&no-inline';

/** Gives the chosen microphone in pieces of 20 ms, until the result is called. */
export function captureVoice(context: AudioContext, take: (samples: Float32Array) => void): () => void {
  let ended = false;
  let stop = () => {};

  async function begin(): Promise<void> {
    const [microphone] = await Promise.all([
      openMicrophone(storedDevice('input')),
      context.audioWorklet.addModule(worklet),
    ]);
    const source = context.createMediaStreamSource(microphone);
    const frames = new AudioWorkletNode(context, 'orvane-capture');
    frames.port.onmessage = ({ data }) => ended || take(data);
    // It gives no sound, but runs only where something could hear it.
    source.connect(frames).connect(context.destination);
    stop = () => {
      source.disconnect();
      frames.disconnect();
      microphone.getTracks().forEach((track) => track.stop());
    };
    if (ended) stop();
  }

  begin().catch((error) => console.error('[voice] capture failed', error));
  return () => {
    ended = true;
    stop();
  };
}
