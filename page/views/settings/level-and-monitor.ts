import { useEffect, useState } from 'react';
import { orvaneInvoke, orvaneOn, orvaneSend } from '../../bridge';
import type { DeviceSelection } from '../../contract/audio-devices';
import { clamp } from '../../lib/numbers';
import { openMicrophone } from '../../services/audio/devices';
import { levelOf } from '../../services/audio/level';

type Stop = () => void;
type OnFailure = (error: unknown) => void;

/** Opens the microphone in the web view, also when it is stopped before that has come about. */
function withMicrophone(device: DeviceSelection, use: (source: AudioNode) => void, onFailure: OnFailure): Stop {
  let stopped = false;
  let release = () => {};
  openMicrophone(device)
    .then((stream) => {
      let context: AudioContext | undefined;
      release = () => {
        stream.getTracks().forEach((track) => track.stop());
        void context?.close();
      };
      if (stopped) return release();
      context = new AudioContext();
      use(context.createMediaStreamSource(stream));
    })
    .catch((error) => stopped || onFailure(error));
  return () => {
    stopped = true;
    release();
  };
}

function measureInPage(device: DeviceSelection, onLevel: (level: number) => void, onFailure: OnFailure): Stop {
  let frame = 0;
  const measure = (source: AudioNode) => {
    const analyser = new AnalyserNode(source.context, { fftSize: 2048, smoothingTimeConstant: 0.85 });
    const samples = new Float32Array(analyser.fftSize);
    source.connect(analyser);
    const next = () => {
      analyser.getFloatTimeDomainData(samples);
      onLevel(levelOf(Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length)));
      frame = requestAnimationFrame(next);
    };
    next();
  };
  const stop = withMicrophone(device, measure, onFailure);
  return () => {
    cancelAnimationFrame(frame);
    stop();
  };
}

const stopEngineTest = () => orvaneSend('voice:stop-mic-level-test');

const ENGINE_MS = 40;

function measureInEngine({ id, name }: DeviceSelection, onLevel: (level: number) => void, onFailure: OnFailure): Stop {
  let newest = 0;
  const stopListening = orvaneOn('voice:on-mic-level', ({ level }) => {
    newest = Date.now();
    onLevel(clamp(level, 0, 100));
  });
  // A microphone that was unplugged tells no level.
  const silence = setInterval(() => Date.now() - newest > 10 * ENGINE_MS && onLevel(0), ENGINE_MS);
  orvaneInvoke('voice:start-mic-level-test', { inputDeviceId: id, inputDeviceName: name }).catch(onFailure);
  return () => {
    clearInterval(silence);
    stopListening();
    stopEngineTest();
  };
}

/** The meter's level, 0 to 100: quick to rise and slow to fall. `source` is null while no test runs. */
export function useMicrophoneLevel(source: 'engine' | 'page' | null, device: DeviceSelection, onFailure: OnFailure) {
  const [level, setLevel] = useState(0);
  // A page that was reloaded in the middle of a test left the microphone open.
  useEffect(stopEngineTest, []);
  useEffect(() => {
    if (!source) return;
    const smooth = (next: number) => setLevel((old) => next + (old - next) * (next >= old ? 0.35 : 0.82));
    const stop = (source === 'engine' ? measureInEngine : measureInPage)(device, smooth, onFailure);
    return () => {
      stop();
      setLevel(0);
    };
  }, [source, device.id, device.name]);
  return level;
}

/** Lets the user hear themselves. */
export function useMonitor(active: boolean, device: DeviceSelection, gain: number, onFailure: OnFailure): void {
  const [amplifier, setAmplifier] = useState<GainNode>();
  useEffect(() => {
    if (!active) return;
    const play = (source: AudioNode) => {
      const node = new GainNode(source.context, { gain: 0 });
      source.connect(node).connect(source.context.destination);
      setAmplifier(node);
    };
    return withMicrophone(device, play, onFailure);
  }, [active, device.id, device.name]);
  useEffect(() => {
    if (amplifier) amplifier.gain.value = gain;
  }, [amplifier, gain]);
}
