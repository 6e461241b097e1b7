import { useEffect, useState } from 'react';
import { orvaneInvoke, orvaneOn, orvaneSend } from '../../bridge';
import type { DeviceSelection } from '../../contract/audio-devices';
import { clamp } from '../../lib/numbers';
import { openMicrophone } from '../../services/audio/devices';
import { levelOf } from '../../services/audio/level';

type Stop = () => void;
type OnFailure = (error: unknown) => void;

/** With the web view's own microphone, where the engine has none. */
function measureInPage(device: DeviceSelection, onLevel: (level: number) => void, onFailure: OnFailure): Stop {
  let stopped = false;
  let release = () => {};
  openMicrophone(device)
    .then((stream) => {
      const context = new AudioContext();
      const analyser = new AnalyserNode(context, { fftSize: 2048, smoothingTimeConstant: 0.85 });
      const samples = new Float32Array(analyser.fftSize);
      context.createMediaStreamSource(stream).connect(analyser);
      let frame = 0;
      const next = () => {
        analyser.getFloatTimeDomainData(samples);
        onLevel(levelOf(Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length)));
        frame = requestAnimationFrame(next);
      };
      release = () => {
        cancelAnimationFrame(frame);
        stream.getTracks().forEach((track) => track.stop());
        void context.close();
      };
      if (stopped) release();
      else next();
    })
    .catch((error) => stopped || onFailure(error));
  return () => {
    stopped = true;
    release();
  };
}

const stopEngineTest = () => orvaneSend('voice:stop-mic-level-test');

const ENGINE_MS = 40;

function measureInEngine(
  { id, name }: DeviceSelection,
  onLevel: (level: number) => void,
  onFailure: OnFailure,
  isHeard: boolean,
): Stop {
  let newest = 0;
  const stopListening = orvaneOn('voice:on-mic-level', ({ level }) => {
    newest = Date.now();
    onLevel(clamp(level, 0, 100));
  });
  // A microphone that was unplugged tells no level.
  const silence = setInterval(() => Date.now() - newest > 10 * ENGINE_MS && onLevel(0), ENGINE_MS);
  orvaneInvoke('voice:start-mic-level-test', { inputDeviceId: id, inputDeviceName: name, isHeard }).catch(onFailure);
  return () => {
    clearInterval(silence);
    stopListening();
    stopEngineTest();
  };
}

/**
 * The meter's level, 0 to 100: quick to rise and slow to fall. `source` is null while no test runs. `isHeard`: by the
 * user, on the chosen speakers.
 */
export function useMicrophoneLevel(
  source: 'engine' | 'page' | null,
  device: DeviceSelection,
  isHeard: boolean,
  onFailure: OnFailure,
) {
  const [level, setLevel] = useState(0);
  // A page that was reloaded in the middle of a test left the microphone open.
  useEffect(stopEngineTest, []);
  useEffect(() => {
    if (!source) return;
    const smooth = (next: number) => setLevel((old) => next + (old - next) * (next >= old ? 0.35 : 0.82));
    const stop = (source === 'engine' ? measureInEngine : measureInPage)(device, smooth, onFailure, isHeard);
    return () => {
      stop();
      setLevel(0);
    };
  }, [source, device.id, device.name, isHeard]);
  return level;
}
