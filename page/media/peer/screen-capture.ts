// In place of getDisplayMedia, which this web view lacks. The full pictures never come to the page: the track shows a
// small preview, and stands for the capture when it is sent.
import { openRoad } from './road';
import { startWorker } from './workers';
import { PREVIEW } from './worker-messages';

const names = new WeakMap<MediaStreamTrack, string>();

/** The capture that a track stands for. */
export const captureOf = (track: MediaStreamTrack | null) => (track ? names.get(track) : undefined);

interface CaptureSize {
  width: number;
  height: number;
  frameRate: number;
}

/** Rejects with a DOMException: "AbortError" when the user chose nothing. */
export async function captureScreen(size: CaptureSize, connectionId?: string): Promise<MediaStream> {
  const { address } = await openRoad(connectionId);
  const name = crypto.randomUUID();
  return new Promise((resolve, reject) => {
    let shown: MediaStreamTrack | undefined;
    const worker = startWorker(address, { openScreen: { name, ...size } }, ({ state, why, output }) => {
      if (state === 'capturing') worker.post({ receive: 0, mid: PREVIEW, kind: 'video' });
      else if (state) {
        worker.close();
        if (shown) {
          shown.stop();
          shown.dispatchEvent(new Event('ended')); // a stopped track says nothing by itself
        } else reject(new DOMException(why, state === 'cancelled' ? 'AbortError' : 'NotReadableError'));
      }
      if (!output) return;
      shown = output;
      names.set(output, name);
      output.stop = () => {
        MediaStreamTrack.prototype.stop.call(output);
        worker.close();
      };
      resolve(new MediaStream([output]));
    });
  });
}
